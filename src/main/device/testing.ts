/*
 * Puts a scripted control device under a real `Device`, so that tests can steer and see what
 * reaches a unit. Transactions leave a line in the log and succeed unless refused, and FPGA bytes
 * written can be read back. Plain questions, such as the versions or the generator's state, are
 * answered from fields that a test may set, and leave no line.
 */
import { Device } from "./device.ts";
import type { ControlDevice } from "./driver/control.ts";

/** A unit of bytes behind the control device, for tests: registers, and a log of what reached it. */
export class FakeUnit {
  readonly registers = new Map<number, number>();
  readonly log: string[] = [];
  /** Transactions that the unit refuses, by the start of their log line. */
  refused: string[] = [];
  listed = true;
  fpga: number | null = 480;
  generator = { running: false, sent: 0 };

  readonly device: Device;

  constructor(overrides: Partial<ControlDevice> = {}) {
    // A method that is neither here nor in the overrides is undefined, so calling it throws.
    const ctrl: Partial<ControlDevice> = {
      deviceTypeOf: () => null,
      capabilitiesOf: () => 0n,
      mac: () => "00:00:5e:00:53:20",
      apiHandle: (id) => (this.listed ? id : null),
      reset: () => this.take("reset"),
      versionsOf: () =>
        this.fpga === null ? null : { driver: "1.4.36.0", firmware: "0.2.5.14", fpga: this.fpga },
      fpgaRead: (_, addr, len) =>
        this.take(`read ${addr.toString(16)}`)
          ? Buffer.from(Array.from({ length: len }, (_, i) => this.registers.get(addr + i) ?? 0))
          : null,
      fpgaWrite: (_, addr, bytes) => {
        // A refused write is logged but leaves the registers as they were.
        if (!this.take(`write ${addr.toString(16)} ${Buffer.from(bytes).toString("hex")}`)) {
          return false;
        }
        bytes.forEach((byte, i) => {
          this.registers.set(addr + i, byte);
        });
        return true;
      },
      tunnelWrite: (_, preamble, bytes) =>
        this.take(`tunnel ${Buffer.from(preamble).toString("hex")} ${bytes.length}`),
      pktgenLoadApi: (_, frames, withFrames) =>
        this.take(`load ${frames.length}${withFrames ? " with frames" : ""}`),
      pktgenStartApi: () => this.take("start"),
      pktgenStopApi: () => this.take("stop"),
      // A copy, so that an answer already given stays the same when a test changes the generator.
      pktgenStatusApi: () => ({ ...this.generator }),
      ...overrides,
    };
    this.device = new Device(ctrl as ControlDevice, 0, 0x15);
  }

  /** What reached the unit since the last call. */
  taken(): string[] {
    return this.log.splice(0);
  }

  private take(transaction: string): boolean {
    // Logged before refusal is decided, so refused attempts show too. Matching goes by prefix:
    // `write 121` refuses whatever bytes are written there, and `read 12` also covers address 121.
    this.log.push(transaction);
    return !this.refused.some((start) => transaction.startsWith(start));
  }
}
