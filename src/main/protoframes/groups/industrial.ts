import type { TemplateGroups } from "../prim.ts";
import { BUILDING } from "./industrial/building.ts";
import { OTHER_CONTROLLERS } from "./industrial/controllers.ts";
import { ETHERNET_IP } from "./industrial/ethernetip.ts";
import { FIELDBUS } from "./industrial/fieldbus.ts";
import { SUBSTATION_CLIENT } from "./industrial/mms.ts";
import { MODBUS } from "./industrial/modbus.ts";
import { OPC_UA } from "./industrial/opcua.ts";
import { PROCESS } from "./industrial/process.ts";
import { PROFINET } from "./industrial/profinet.ts";
import { S7 } from "./industrial/s7.ts";
import { SUBSTATION } from "./industrial/substation.ts";
import { TELECONTROL } from "./industrial/telecontrol.ts";

export const INDUSTRIAL: TemplateGroups = {
  "OT / Industrial › PROFINET": PROFINET,
  "OT / Industrial › EtherNet/IP": ETHERNET_IP,
  "OT / Industrial › EtherCAT & motion": FIELDBUS,
  "OT / Industrial › Modbus": MODBUS,
  "OT / Industrial › S7 & other controllers": [...S7, ...OTHER_CONTROLLERS],
  "OT / Industrial › OPC UA": OPC_UA,
  "OT / Industrial › Substations": [...SUBSTATION, ...SUBSTATION_CLIENT],
  "OT / Industrial › Telecontrol & metering": TELECONTROL,
  "OT / Industrial › Building automation": BUILDING,
  "OT / Industrial › Process automation": PROCESS,
};
