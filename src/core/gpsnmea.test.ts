/*
 * Feeds made-up receiver replies and NMEA sentences to readRaw and GpsState. The queue tests
 * replace the tunnel call; the others build sentences with a valid checksum, feed them to a state
 * and look at what it then holds. The clock is fake, so that satellites age only when a test moves
 * it.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { last } from "../main/capture/functions.ts";
import { GpsState, readRaw } from "./gpsnmea.ts";
import { RESULT } from "./shared/results.ts";

/**
 * Hoisted, because vi.mock is moved above the imports and its factory needs the function by then.
 */
const { tunnelRead } = vi.hoisted(() => ({ tunnelRead: vi.fn() }));
vi.mock("../main/capture.ts", () => ({ tunnelRead }));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The checksum is the XOR of the characters between `$` and `*`, padded to two hex digits.
 */
function sentence(body: string): string {
  const sum = [...body].reduce((total, sign) => total ^ sign.charCodeAt(0), 0);
  return `$${body}*${sum.toString(16).padStart(2, "0")}\r\n`;
}

function told(...bodies: string[]): GpsState {
  const state = new GpsState();
  state.feed(bodies.map(sentence).join(""), () => {});
  return state;
}

const hear = (state: GpsState, ...bodies: string[]) =>
  state.feed(bodies.map(sentence).join(""), () => {});

const inView = (state: GpsState) =>
  state
    .satellites()
    .filter((each) => each.inView)
    .map(({ system, prn }) => `${system} ${prn}`);

it("reads the unit's queue until it is empty, and eight replies at most", () => {
  // The length stands in the first two bytes, low byte first, and the text begins at byte 4. At
  // most 252 characters fit, whatever the length says.
  const reply = (length: number, text = "x") => {
    const bytes = Buffer.alloc(256, text);
    bytes.writeUInt16LE(length);
    return bytes;
  };
  const unknown = Buffer.alloc(256, 0xee);
  const read = (...replies: (Buffer | null)[]) => {
    // Once the listed replies run out, full ones follow without end, so that only the limit on
    // reads can stop the loop.
    tunnelRead.mockReset().mockReturnValue(reply(252));
    for (const each of replies) tunnelRead.mockReturnValueOnce(each);
    return readRaw(3, true)?.length ?? null;
  };
  // 240 characters count as a full reply and call for another read; 239 end the loop. Only the
  // first request carries the flush byte.
  expect(read(reply(240), reply(239))).toBe(479);
  expect(tunnelRead.mock.calls).toEqual([
    [3, [0xf5, 0x5e, 1], 256],
    [3, [0xf5, 0x5e, 0], 256],
  ]);
  // An empty queue gives an empty text, not null. A claimed length of 999 is cut to 252 in the
  // first of the eight reads.
  expect(read(reply(0))).toBe(0);
  expect(read(reply(999))).toBe(8 * 252);
  expect(read(unknown)).toBeNull();
  expect(read(null)).toBeNull();
  // Text that was already read is kept when a later reply is of no use.
  expect(read(reply(240), reply(240), unknown)).toBe(480);

  // refused once, which says nothing of the firmware
  tunnelRead.mockReset().mockImplementation(() => {
    last.code = tunnelRead.mock.calls.length === 1 ? RESULT.FAILED : 0;
    return last.code === 0 ? reply(5) : null;
  });
  expect(readRaw(3)).toHaveLength(5);
});

it("takes whole sentences, wherever the text was cut, and no damaged ones", () => {
  const state = new GpsState();
  const lines: string[] = [];
  const feed = (text: string) => state.feed(text, (line) => lines.push(line));
  const good = sentence("GPZDA,083015.00,17,03,2025,00,00");
  // The cut falls inside the date. Nothing is taken until the line break arrives with the second
  // part.
  feed(good.slice(0, 20));
  expect(state.time).toBeNull();
  feed(good.slice(20));
  expect(state.time).toEqual({ utc: "083015.00", day: "17", month: "03", year: "2025" });

  // The changed year no longer matches the checksum.
  feed(good.replace("2025", "2035"));
  // Blank lines count as neither good nor bad. The two others are bad, one for want of `$`, one
  // for want of `*`; with the changed year that makes three, and four lines handed out.
  feed(`\r\n\n${good.slice(1)}$GPZDA\n`);
  expect(state.time?.year).toBe("2025");
  expect([state.lines, state.bad, lines.length]).toEqual([1, 3, 4]);

  // a line that never ends is not kept for ever
  feed("x".repeat(100_000));
  feed("\n");
  expect(lines.at(-1)).toHaveLength(4096);
  feed(good);
  expect(state.lines).toBe(2);
});

it("reads the fix, its dilution and the receiver's own state", () => {
  // 4807.038 S is 48 + 7.038 / 60 = 48.1173 degrees, negative for the south; 01131.000 W is 11 +
  // 31 / 60. A dilution of 0 is told as null.
  const state = told(
    "GNGNS,083015.00,4807.038,S,01131.000,W,AN,05,0,545.4,46.9,,",
    "GNGSA,A,3,05,07,,,,,,,,,,,1.6,0,1.3,1",
    "PERDCRX,TPS2,1,2,0,0,0,0,0,15,-3.2",
    "PERDCRY,TPS3,1,0.8,2.0,1800,3600,0,1,0",
    "PERDSYS,VERSION,SIM,1.0",
  );
  expect(state.fix).toMatchObject({ mode: "AN", used: 5, hdop: null, alt: 545.4 });
  expect(state.fix?.lat).toBeCloseTo(-48.1173, 6);
  expect(state.fix?.lon).toBeCloseTo(-11.516667, 6);
  expect(state.dop).toEqual({ pdop: 1.6, hdop: null, vdop: 1.3, fix: 3 });
  expect(state.pps).toEqual({ on: true, mode: 2, accuracyNs: 15, sawtoothNs: -3.2 });
  expect(state.survey).toMatchObject({ posMode: 1, seconds: 1800, thresholdSeconds: 3600 });
  expect(state.receiver).toBe("1.0");
  // A sentence without a position replaces the whole fix, so no old coordinates remain.
  hear(state, "GNGNS,083016.00,,,,,NN,,,,,,");
  expect(state.fix).toMatchObject({ lat: null, lon: null, used: 0, alt: null });
});

it("keeps every satellite in its place, and tells which are in view and used", () => {
  // Number 64 in a GPS sentence becomes SBAS 64 + 87 = 151. Number 9 has no values and was not
  // listed before, so it is left out. The first GSA sentence names no system and counts for GPS;
  // the second names GLONASS by its last field, 2.
  const state = told(
    "GLGSV,1,1,01,65,50,090,41,1",
    "GPGSV,1,1,05,64,30,180,,07,35,210,38,32,20,040,30,05,62,120,44,09,,,,1",
    "GNGSA,A,3,05,07,65,,,,,,,,,,1.6,0.9,1.3",
    "GNGSA,A,3,65,,,,,,,,,,,,1.6,0.9,1.3,2",
  );
  expect(state.satellites()).toEqual([
    { system: "GPS", prn: 5, elev: 62, az: 120, inView: true, snr: 44, used: true },
    { system: "GPS", prn: 7, elev: 35, az: 210, inView: true, snr: 38, used: true },
    { system: "GPS", prn: 32, elev: 20, az: 40, inView: true, snr: 30, used: false },
    { system: "GLONASS", prn: 65, elev: 50, az: 90, inView: true, snr: 41, used: true },
    { system: "SBAS", prn: 151, elev: 30, az: 180, inView: true, snr: null, used: false },
  ]);
  expect(state.summary()).toEqual({
    GPS: { inView: 3, tracked: 3, used: 2, meanSnr: 112 / 3 },
    GLONASS: { inView: 1, tracked: 1, used: 1, meanSnr: 41 },
    SBAS: { inView: 1, tracked: 0, used: 0, meanSnr: null },
  });

  // 7 has set; 5 lost its signal and stays in view
  hear(state, "GPGSV,1,1,01,05,,,,1");
  const [five, seven] = state.satellites();
  expect(five).toMatchObject({ prn: 5, elev: null, inView: true, snr: null, used: true });
  expect(seven).toMatchObject({ prn: 7, elev: 35, inView: false, snr: null, used: false });
  expect(inView(state)).toEqual(["GPS 5", "GLONASS 65"]);
  // One millisecond past the age limit nothing is in view, yet all five stay in the list.
  vi.advanceTimersByTime(5001);
  expect(state.summary()).toEqual({});
  expect(state.satellites()).toHaveLength(5);
});

it("loses no satellite from sight over half a round of sentences, or a damaged one", () => {
  const first = "GPGSV,2,1,05,01,10,010,30,02,10,020,30,03,10,030,30,04,10,040,30,1";
  const second = "GPGSV,2,2,05,05,10,050,30,1";
  const state = told(first, second);
  const all = inView(state);
  expect(all).toHaveLength(5);
  // Half a round marks nobody as gone. The next sentence completes it; the repeated one then finds
  // no first sentence before it and is not taken for a whole round.
  hear(state, first);
  expect(inView(state)).toEqual(all);
  hear(state, second, second); // the first of this round was damaged
  expect(inView(state)).toEqual(all);
  hear(state, "GPGSV,1,1,01,05,10,050,30,1");
  expect(inView(state)).toEqual(["GPS 5"]);
});

it("a satellite is in view for as long as one of its signals lists it", () => {
  // The last field is the signal, and each signal has a view of its own. Satellite 5 shows the
  // better of 44 and 47, and 7 the only value it has.
  const first = "GPGSV,1,1,02,05,62,120,44,07,35,210,38,1";
  const second = "GPGSV,1,1,02,05,62,120,47,07,35,210,,8";
  const state = told(first, second);
  for (const sentence of [first, "GPGSV,1,1,01,05,62,120,47,8"]) {
    hear(state, sentence);
    expect(state.satellites().map(({ prn, inView, snr }) => [prn, inView, snr])).toEqual([
      [5, true, 47],
      [7, true, 38],
    ]);
  }
  // Now neither signal lists 7 any more.
  hear(state, "GPGSV,1,1,01,05,62,120,44,1");
  expect(inView(state)).toEqual(["GPS 5"]);
});
