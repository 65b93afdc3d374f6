/** Frames as text: for the bridge, the storage and the clipboard. */

/** A frame's bytes are replaced, never changed, and each store writes them all. */
const texts = new WeakMap<Uint8Array, string>();

/** Reads a letter from every 16 bits, many times faster than making one of each byte. */
const LETTERS = new TextDecoder("utf-16le");

export function b64(bytes: Uint8Array): string {
  let text = texts.get(bytes);
  if (text === undefined) {
    text = btoa(LETTERS.decode(new Uint16Array(bytes)));
    texts.set(bytes, text);
  }
  return text;
}

/** Null for a text that is no base64. */
export function unb64(text: string): Uint8Array | null {
  try {
    const letters = atob(text);
    const bytes = new Uint8Array(letters.length);
    // a capture has tens of megabytes
    for (let at = 0; at < bytes.length; at++) bytes[at] = letters.charCodeAt(at);
    return bytes;
  } catch {
    return null;
  }
}
