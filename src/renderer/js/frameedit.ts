export { be16 } from "../../core/shared/frame/bytes.ts";
export { internetChecksum, l4Checksum } from "../../core/shared/frame/checksum.ts";
export { editable, editFrame, ipv4HeaderChecksum } from "./frameedit/edit.ts";
export { fieldText, writeField } from "./frameedit/field.ts";
export {
  etherType,
  frameFields,
  type IpFieldMap,
  ipIdText,
  layout,
  type ModifierLayout,
  tcpSeqText,
} from "./frameedit/locate.ts";
export { isFlagNames, rebase } from "./frameedit/number.ts";
export {
  NOT_IPV4,
  NOT_IPV6,
  NOT_MAC,
  parseIpv4,
  parseIpv6,
  parseMac,
  parseUint,
} from "./frameedit/parse.ts";
export { afterEdit, type Retyped, retype, typedAs } from "./frameedit/retype.ts";
export { type LayerEdit, splice } from "./frameedit/splice.ts";
