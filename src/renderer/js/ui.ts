/** The element kit: every screen is made of these alone. */

export {
  type ChartCard,
  type ChipKind,
  card,
  cardHeading,
  cardTitle,
  chartCard,
  chip,
  icon,
  kpi,
  logo,
  resetGraphsButton,
  row,
  sectionTitle,
  setChip,
  setText,
  statCard,
  subtitle,
} from "./ui/cards.ts";
export { swallowNextClick } from "./ui/closingclick.ts";
export {
  help,
  type Option,
  type PillGroup,
  rowFlips,
  segmented,
  select,
  switchInput,
  toggle,
} from "./ui/controls.ts";
export { type Choice, chooseDialog, confirmDialog, notice } from "./ui/dialog.ts";
export { type Attributes, type Child, el } from "./ui/element.ts";
export { type FoldableCard, foldableCard } from "./ui/fold.ts";
export { closeContextMenu, contextMenu } from "./ui/menu.ts";
export type { MenuItem } from "./ui/menuitems.ts";
export { installWheelRule } from "./ui/numberfields.ts";
export { type SaveButton, saveButton } from "./ui/savebutton.ts";
export {
  differsFromSaved,
  matchesSaved,
  rememberSaved,
  type SavedKind,
} from "./ui/saved.ts";
export { amountField, countField, frow, numberIn, switchLine } from "./ui/settings.ts";
export { type TableHeader, type TableRow, table } from "./ui/table.ts";
export { type ChartTheme, themeColors } from "./ui/theme.ts";
export { setTip } from "./ui/tooltip.ts";
export {
  type TreeColumn,
  type TreeLine,
  type TreeRow,
  type TreeTable,
  treeTable,
} from "./ui/treetable.ts";
export {
  bitsText,
  type PortIndex,
  portDuplex,
  portRateBps,
  portSpeed,
  RJ45_BPS,
  RJ45_SPEED,
  shortModel,
  unitName,
} from "./ui/units.ts";
export { whileDisabled } from "./ui/whiledisabled.ts";
