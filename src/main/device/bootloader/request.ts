/** The boot loader on the bus, and the one vendor request it answers. */

export const VENDOR_ID = 0x04b4;
export const PRODUCT_ID = 0x00f3;

/** Vendor request, host to device. */
export const REQUEST_TYPE = 0x40;
export const REQUEST = 0xa0;
export const TIMEOUT_SECONDS = 5;

/** The request carries the address in two halves. */
export function addressHalves(address: number): { value: number; index: number } {
  return { value: address & 0xffff, index: (address >>> 16) & 0xffff };
}
