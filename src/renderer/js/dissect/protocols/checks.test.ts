import { describe, expect, it } from "vitest";
import { dissect, fixChecksums } from "../../dissect.ts";
import { nodeAt, valueAt } from "../testing/look.ts";
import { append } from "../testing/retype.ts";
import { samplesOf } from "../testing/samples.ts";

async function frameOf(family: string, name: string): Promise<Uint8Array> {
  const found = (await samplesOf(family)).samples.find((sample) => sample.name === name);
  if (!found) {
    throw new Error(`No sample ${name}`);
  }
  return found.frame;
}

describe("a check", () => {
  it.each([
    ["synchrophasor", "Synchrophasor data", "/synphasor/crc", "/synphasor/data"],
    ["modbusrtu", "Modbus RTU read", "/mbrtu/crc", "/mbrtu/count"],
    ["mbus", "M-Bus selection of baud rate", "/mbus/cs", "/mbus/ci"],
    ["irig106", "Chapter 10 packet with the time", "/ch10/hsum", "/ch10/seq"],
  ])("of %s finds a changed byte and is written anew", async (family, name, check, covered) => {
    const good = await frameOf(family, name);
    const layers = dissect(good);
    expect(valueAt(layers, check)).toMatch(/\[correct\]$/);
    const at = nodeAt(layers, covered)?.start as number;
    const changed = good.slice();
    changed[at] = (changed[at] as number) ^ 1;
    expect(valueAt(dissect(changed), check)).toMatch(/\[incorrect, should be 0x[0-9a-f]+\]$/);
    const mended = dissect(fixChecksums(changed));
    expect(valueAt(mended, check)).toMatch(/\[correct\]$/);
    expect(valueAt(mended, covered)).toBe(valueAt(dissect(changed), covered));
  });

  it.each([
    ["synchrophasor", "Synchrophasor data", "/synphasor/crc"],
    ["mbus", "M-Bus selection of baud rate", "/mbus/cs"],
    ["modbusrtu", "Modbus RTU read", "/mbrtu/crc"],
  ])("of %s is left alone when its frame is cut", async (family, name, check) => {
    const cut = (await frameOf(family, name)).slice(0, -3);
    expect(nodeAt(dissect(cut), check)?.fix).toBeUndefined();
  });
});

describe("bytes put in", () => {
  it.each([
    ["rdp", "RDP connection request", "/rdp/cookie", ["/tpkt/len", "/cotp/len"]],
    ["zabbix", "Zabbix agent request", "/zabbix/json", ["/zabbix/len"]],
    ["mqttsn", "MQTT-SN publish", "/mqttsn/msg", ["/mqttsn/len"]],
    ["mqttsn", "MQTT-SN publish with a long length", "/mqttsn/msg", ["/mqttsn/len"]],
    ["ssh", "SSH key exchange", "/ssh/kex_algorithms", ["/ssh/kex_algorithms_len", "/ssh/plen"]],
    ["uadp", "UADP message of a named publisher with a class", "/uadp/pubid", ["/uadp/publen"]],
    ["smb", "SMB2 negotiate request", "/smb2/d0", ["/nbss/len"]],
    [
      "netflow",
      "IPFIX template with an enterprise's field",
      "/ipfix/fs1/data",
      ["/ipfix/len", "/ipfix/fs1/len"],
    ],
    ["ptcp", "PTCP follow-up", "/pn_ptcp/blk1/value", ["/pn_ptcp/blk1/len"]],
    ["ccsds", "CCSDS telemetry packet", "/ccsds/data", ["/ccsds/len"]],
    ["autosarpdu", "Two AUTOSAR PDUs", "/autosar_pdu/pdu0/data", ["/autosar_pdu/pdu0/len"]],
    ["rtps", "RTPS data with a time", "/rtps/sub1/data", ["/rtps/sub1/len"]],
    ["synchrophasor", "Synchrophasor data", "/synphasor/data", ["/synphasor/size"]],
    ["knx", "KNX connect request", "/knxip/cri", ["/knxip/tlen"]],
    ["slmp", "SLMP batch read", "/slmp/points", ["/slmp/len"]],
    ["dlms", "DLMS get request", "/dlms/data", ["/dlms/len"]],
  ])("take the lengths of %s along: %s", async (family, name, path, lengths) => {
    const frame = await frameOf(family, name);
    const before = dissect(frame);
    const after = append(frame, path, "more");
    for (const length of lengths) {
      expect(Number(valueAt(after, length)), length).toBe(Number(valueAt(before, length)) + 4);
    }
  });
});
