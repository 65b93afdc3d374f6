/** The boot loader on Linux and macOS, through libusb. */

import { koffi } from "../../../core/basics/native.ts";
import { type DownloadResult, downloadCyImage, failed } from "./image.ts";
import {
  addressHalves,
  PRODUCT_ID,
  REQUEST,
  REQUEST_TYPE,
  TIMEOUT_SECONDS,
  VENDOR_ID,
} from "./request.ts";

/**
 * A bare file name, so the system's loader searches its usual places for it.
 */
const LIBRARY = process.platform === "darwin" ? "libusb-1.0.0.dylib" : "libusb-1.0.so.0";

/** The fields of a device descriptor that tell a boot loader. */
const DESCRIPTOR = { LENGTH: 18, VENDOR: 8, PRODUCT: 10 } as const;

type Libusb = ReturnType<typeof bind>;

/**
 * Set once `bind` succeeds, so that libusb is started a single time and importing this module
 * loads nothing.
 */
let bound: Libusb | undefined;

function bind() {
  const library = koffi().load(LIBRARY);
  const usb = {
    init: library.func("int libusb_init(void *context)"),
    list: library.func("intptr_t libusb_get_device_list(void *context, _Out_ void **list)"),
    freeList: library.func("void libusb_free_device_list(void *list, int unref)"),
    describe: library.func("int libusb_get_device_descriptor(void *device, void *descriptor)"),
    open: library.func(
      "void *libusb_open_device_with_vid_pid(void *context, uint16_t vendor, uint16_t product)",
    ),
    close: library.func("void libusb_close(void *handle)"),
    transfer: library.func(
      "int libusb_control_transfer(void *handle, uint8_t type, uint8_t request, uint16_t value, " +
        "uint16_t index, void *data, uint16_t length, unsigned int timeout)",
    ),
  };
  // Null stands for the default context, which is why the later calls pass null as well. After a
  // throw `bound` stays empty and the next call starts over.
  if (usb.init(null) !== 0) throw new Error("libusb does not start");
  return usb;
}

function libusb(): Libusb {
  bound ??= bind();
  return bound;
}

export function present(): boolean {
  try {
    return isAttached(libusb());
  } catch {
    // A missing library or a failed start reads as no boot loader; `download` tells these apart.
    return false;
  }
}

function isAttached(usb: Libusb): boolean {
  const list: [unknown] = [null];
  const count = Number(usb.list(null, list));
  // A negative count is an error code, and then there is no list to free.
  if (count < 0) return false;
  try {
    const devices: unknown[] = count === 0 ? [] : koffi().decode(list[0], "void *", count);
    return devices.some((device) => {
      const descriptor = Buffer.alloc(DESCRIPTOR.LENGTH);
      return (
        usb.describe(device, descriptor) === 0 &&
        descriptor.readUInt16LE(DESCRIPTOR.VENDOR) === VENDOR_ID &&
        descriptor.readUInt16LE(DESCRIPTOR.PRODUCT) === PRODUCT_ID
      );
    });
  } finally {
    // The 1 also drops the list's hold on its devices, so their pointers must not be used
    // afterwards. That is why a match yields a boolean, and `download` opens by the ids.
    usb.freeList(list[0], 1);
  }
}

export async function download(image: Uint8Array): Promise<DownloadResult> {
  let usb: Libusb;
  try {
    usb = libusb();
  } catch (error) {
    return failed(`the USB access library ${LIBRARY} is not installed (${String(error)})`);
  }
  // Opening gives null for an absent device as well as for one that may not be opened; looking
  // first keeps the two reasons apart.
  if (!isAttached(usb)) return failed("no boot device");
  const handle: unknown = usb.open(null, VENDOR_ID, PRODUCT_ID);
  if (handle === null) return failed("cannot open the boot device");
  try {
    // Without `await` the handle would be closed while the first transfer is still under way.
    return await downloadCyImage(image, (address, data) => send(usb, handle, address, data));
  } finally {
    usb.close(handle);
  }
}

function send(usb: Libusb, handle: unknown, address: number, data: Uint8Array): Promise<boolean> {
  const { value, index } = addressHalves(address);
  // libusb counts in milliseconds.
  const timeout = TIMEOUT_SECONDS * 1000;
  return new Promise((resolve) => {
    // The transfer runs off the main thread, so the process stays responsive meanwhile.
    // `downloadCyImage` waits for each one, which keeps the writes in order.
    usb.transfer.async(
      handle,
      REQUEST_TYPE,
      REQUEST,
      value,
      index,
      data,
      data.length,
      timeout,
      (error: unknown, sent: number) => resolve(!error && sent === data.length),
    );
  });
}
