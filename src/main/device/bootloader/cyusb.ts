/** The boot loader on Windows, through the CYUSB3 driver that comes with it. */

import { koffi } from "../../../core/basics/native.ts";
import { type DownloadResult, downloadCyImage, failed, MAX_BOOT_WRITE } from "./image.ts";
import {
  addressHalves,
  PRODUCT_ID,
  REQUEST,
  REQUEST_TYPE,
  TIMEOUT_SECONDS,
  VENDOR_ID,
} from "./request.ts";

/** {AE18AA60-7F6A-11D4-97DD-00010229B959}, the driver's interface class, as it lies in memory. */
const INTERFACE_CLASS = Buffer.from("60aa18ae6a7fd41197dd00010229b959", "hex");

/** Present devices that offer an interface of the class. */
const PRESENT_INTERFACES = 0x02 | 0x10;
/**
 * Size of the interface record in a 64-bit process; the record has to state it in its first four
 * bytes before the call.
 */
const INTERFACE_RECORD = 32;
/** What a detail record states as its size, whatever the length of its path. */
const DETAIL_FIXED_SIZE = 8;
/**
 * The path follows the four-byte size field directly; the fixed size of 8 counts padding as well.
 */
const DETAIL_PATH = 4;

const READ_WRITE = 0xc0000000;
const SHARE_READ_WRITE = 0x03;
const OPEN_EXISTING = 3;
/**
 * The functions that return a handle report failure with all bits set, which reads as -1 in a
 * signed `intptr_t`. Null is not their sign of failure.
 */
const INVALID_HANDLE = -1;

/** Device type 0x22, function 8: a transfer on endpoint zero. */
const CONTROL_CODE = (0x22 << 16) | (8 << 2);
const TRANSFER_HEADER = 32;

type Windows = ReturnType<typeof bind>;

/**
 * Filled on first use and not on import, because this module is also imported on systems that lack
 * these libraries.
 */
let bound: Windows | undefined;

function bind() {
  const kernel = koffi().load("kernel32.dll");
  const setup = koffi().load("setupapi.dll");
  return {
    createFile: kernel.func(
      "intptr_t __stdcall CreateFileW(str16 path, uint32_t access, uint32_t share, " +
        "void *security, uint32_t disposition, uint32_t flags, intptr_t template)",
    ),
    control: kernel.func(
      "int __stdcall DeviceIoControl(intptr_t device, uint32_t code, void *in, uint32_t inSize, " +
        "void *out, uint32_t outSize, _Out_ uint32_t *returned, void *overlapped)",
    ),
    closeHandle: kernel.func("int __stdcall CloseHandle(intptr_t handle)"),
    classDevices: setup.func(
      "intptr_t __stdcall SetupDiGetClassDevsW(void *class, str16 name, void *parent, " +
        "uint32_t flags)",
    ),
    nextInterface: setup.func(
      "int __stdcall SetupDiEnumDeviceInterfaces(intptr_t set, void *device, void *class, " +
        "uint32_t index, void *record)",
    ),
    interfaceDetail: setup.func(
      "int __stdcall SetupDiGetDeviceInterfaceDetailW(intptr_t set, void *record, void *detail, " +
        "uint32_t size, _Out_ uint32_t *needed, void *device)",
    ),
    destroySet: setup.func("int __stdcall SetupDiDestroyDeviceInfoList(intptr_t set)"),
  };
}

function windows(): Windows {
  // If `bind` throws, `bound` stays unset and the next call tries again.
  bound ??= bind();
  return bound;
}

export function present(): boolean {
  try {
    return devicePath(windows()) !== null;
  } catch {
    // A library that does not load counts as no boot loader, so a caller can ask without handling
    // errors.
    return false;
  }
}

function devicePath(api: Windows): string | null {
  const set = api.classDevices(INTERFACE_CLASS, null, null, PRESENT_INTERFACES);
  if (Number(set) === INVALID_HANDLE) return null;
  try {
    // The list has no count: the index rises until the call returns 0, which ends the search with
    // null.
    for (let index = 0; ; index++) {
      const record = Buffer.alloc(INTERFACE_RECORD);
      record.writeUInt32LE(INTERFACE_RECORD);
      if (!api.nextInterface(set, null, INTERFACE_CLASS, index, record)) return null;
      const path = interfacePath(api, set, record);
      if (path && isBootLoader(path)) return path;
    }
  } finally {
    // Runs on each way out of the loop. The path found is a string of its own and outlives the
    // set.
    api.destroySet(set);
  }
}

function interfacePath(api: Windows, set: unknown, record: Buffer): string | null {
  const needed: [number] = [0];
  // Asked with no buffer, the call fails by design but reports the bytes it needs; its result is
  // therefore ignored and `needed` is looked at instead.
  api.interfaceDetail(set, record, null, 0, needed, null);
  const [size] = needed;
  if (size === 0) return null;
  const detail = Buffer.alloc(size);
  detail.writeUInt32LE(DETAIL_FIXED_SIZE);
  if (!api.interfaceDetail(set, record, detail, size, needed, null)) return null;
  // The text is UTF-16 and ends at the first null character; what lies behind it in the buffer is
  // dropped.
  return detail.toString("utf16le", DETAIL_PATH).split("\0", 1)[0] ?? null;
}

function isBootLoader(path: string): boolean {
  // Ids stand in the path as four hex digits, so 0xf3 has to become `00f3`. The path is lowered in
  // case because `toString(16)` gives small letters.
  const hex = (id: number) => id.toString(16).padStart(4, "0");
  return path.toLowerCase().includes(`vid_${hex(VENDOR_ID)}&pid_${hex(PRODUCT_ID)}`);
}

export async function download(image: Uint8Array): Promise<DownloadResult> {
  const api = windows();
  const path = devicePath(api);
  if (path === null) return failed("no boot device");
  const device = api.createFile(path, READ_WRITE, SHARE_READ_WRITE, null, OPEN_EXISTING, 0, 0);
  if (Number(device) === INVALID_HANDLE) return failed("cannot open the boot device");
  try {
    // The `await` keeps the handle open until the last write is done; returning the bare promise
    // would let `finally` close it too early.
    return await downloadCyImage(image, (address, data) => {
      // `downloadCyImage` cuts its pieces to this limit already; a longer one would count as
      // refused and end the download.
      if (data.length > MAX_BOOT_WRITE) return false;
      const transfer = transferBuffer(address, data);
      const size = transfer.length;
      // One buffer serves as input and output, and the call blocks until the driver is done. Zero
      // means failure, which ends the download.
      return api.control(device, CONTROL_CODE, transfer, size, transfer, size, [0], null) !== 0;
    });
  } finally {
    api.closeHandle(device);
  }
}

/** The request as the driver takes it: a header, then the data. */
export function transferBuffer(address: number, data: Uint8Array): Buffer {
  // The address travels in two halves: 0x40013002 gives value 0x3002 and index 0x4001. The first
  // eight bytes are the USB setup packet, little-endian.
  const { value, index } = addressHalves(address);
  const transfer = Buffer.alloc(TRANSFER_HEADER + data.length);
  transfer.writeUInt8(REQUEST_TYPE, 0);
  transfer.writeUInt8(REQUEST, 1);
  transfer.writeUInt16LE(value, 2);
  transfer.writeUInt16LE(index, 4);
  transfer.writeUInt16LE(data.length, 6);
  // Counted in seconds here, whereas libusb takes milliseconds. Bytes 12 to 23 stay zero from
  // `alloc`.
  transfer.writeUInt32LE(TIMEOUT_SECONDS, 8);
  // Where the data starts, counted from the start of the buffer, and then how long it is. Both
  // have to agree with the copy below.
  transfer.writeUInt32LE(TRANSFER_HEADER, 24);
  transfer.writeUInt32LE(data.length, 28);
  transfer.set(data, TRANSFER_HEADER);
  return transfer;
}
