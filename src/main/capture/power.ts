/** The FPGA's own supply and temperature monitor, and the PoE measuring board. */

import type { PowerMonitor } from "../../core/shared/unitrecords.ts";
import { api } from "./library.ts";
import { blank, type RecordOf } from "./records.ts";

export interface PoeMeasures {
  supply: number;
  pairs: { voltage: number; current: number; returnPaths: boolean[] }[];
}

export type PoeChannel = RecordOf<"KelvaneApiPoeChannelCalibrationData">;

export interface PoeCalibration {
  date?: number;
  voltage: PoeChannel[];
  current: PoeChannel[];
  supply: PoeChannel;
}

export function powerMonitor(id: number): PowerMonitor | null {
  const monitor = blank<"KelvaneApiPowerMonitor">();
  if (api()?.powerGet(id, monitor) !== 0) {
    return null;
  }
  const degrees = (value: number) => Math.round(value * 10) / 10;
  const volts = (value: number) => Math.round(value * 10_000) / 10_000;
  return {
    tempC: degrees(monitor.temperature),
    vccint: volts(monitor.vccint),
    vccaux: volts(monitor.vccaux),
    vccbram: volts(monitor.vccbram),
    tempMin: degrees(monitor.temperatureMin),
    vccintMin: volts(monitor.vccintMin),
    vccauxMin: volts(monitor.vccauxMin),
    vccbramMin: volts(monitor.vccbramMin),
    tempMax: degrees(monitor.temperatureMax),
    vccintMax: volts(monitor.vccintMax),
    vccauxMax: volts(monitor.vccauxMax),
    vccbramMax: volts(monitor.vccbramMax),
  };
}

export function powerClear(id: number): boolean {
  return api()?.powerClear(id) === 0;
}

/** Calibrated values, or the raw ones that a calibration starts from. */
export function poeMeasures(id: number, raw: boolean): PoeMeasures | null {
  const values = blank<"KelvaneApiPoeValues">();
  const calls = api();
  const read = raw ? calls?.poeRawMeasures : calls?.poeMeasures;
  if (read?.(id, values) !== 0) {
    return null;
  }
  const pairs = values.Pairs.map(({ Voltage, Current, ReturnPaths }) => ({
    voltage: Voltage,
    current: Current,
    returnPaths: ReturnPaths,
  }));
  return { supply: values.SupplyVoltage, pairs };
}

export function poeCalibration(id: number): Required<PoeCalibration> | null {
  const data = blank<"KelvaneApiPoeCalibrationData">();
  if (api()?.poeCalGet?.(id, data) !== 0) {
    return null;
  }
  return {
    date: Number(data.CalibrationDate),
    voltage: data.Voltage,
    current: data.Current,
    supply: data.SupplyVoltage,
  };
}

export function setPoeCalibration(id: number, calibration: PoeCalibration): boolean {
  const data = {
    CalibrationDate: BigInt(Math.round(calibration.date ?? 0)),
    Voltage: calibration.voltage,
    Current: calibration.current,
    SupplyVoltage: calibration.supply,
  };
  return api()?.poeCalSet?.(id, data) === 0;
}

export function resetPoeCalibration(id: number): boolean {
  return api()?.poeCalReset?.(id) === 0;
}
