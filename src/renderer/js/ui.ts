/**
 * The element kit: every screen is made of these alone, and a shape that a page lacks belongs here.
 * A text given as `text`, `title`, `placeholder`, label or cell is English and translated when the
 * element is made; children of `el` and texts written later are shown as they are.
 *
 * Elements
 *   el: any element, with its attributes, listeners and children
 *   setText, setTip: another text or tooltip for one that exists
 *   card, cardTitle, cardHeading, sectionTitle, subtitle, kpi, row: surfaces and captions
 *   statCard, chartCard: a figure with its name; a chart's canvas in its card
 *   foldableCard: a card whose heading folds it; `setGrow` lets it fill its column
 *   chip, setChip: a small status label
 *   messageLine: where a card says how its last action went
 *   progressBar: how much of a hundred is done
 *   icon, logo: drawings
 *
 * Controls
 *   toggle, switchInput, rowFlips: a switch, its checkbox, a row that flips it
 *   select, setOptions, segmented: a choice from a list, other choices for it, a choice among pills
 *   help: the "?" that tells more
 *   frow, switchLine: a line of settings, with its words, "?" and control
 *   labelled: a control with its words, for a line of several
 *   countField, amountField, numberIn: a count, a number with its unit, what stands in a field
 *   saveButton, resetGraphsButton, whileDisabled: buttons, and what they do while they work
 *
 * Tables
 *   table: a few rows with verdicts; its `setRows` refreshes them in place
 *   factTable: facts with verdicts, parted into sections
 *   treeTable: rows that refresh, unfold, are selected and leafed through
 *   longTable: tens of thousands of rows, drawn as they scroll into sight
 *   chooseRow, isAdding, keyboardRows: what a click on a row selects, and the same by keyboard
 *   reorderRows, moved: rows that are dragged to another place
 *
 * Above the pages
 *   confirmDialog, chooseDialog, notice: a question, a choice, something to know
 *   openDialog, dialogButtons: a dialog with content of its own
 *   contextMenu: a menu at the pointer or under a button, with values and a search
 *   pagesCovered, isTyping: whether one of these has the keyboard, or a box
 *
 * Figures and memory
 *   portSpeed, portDuplex, portRateBps, bitsText, shortModel, unitName: a unit in words
 *   themeColors, paletteColour: what charts draw with, and any colour by its name
 *   rememberSaved, matchesSaved, differsFromSaved: what a unit keeps for its next start
 *
 * Beside the kit: `splitter.ts` shares a height between two cards, `edithistory.ts` undoes and redoes,
 * `chart/surface.ts` fits a drawing of any kind to its layout, `report.ts` makes report blocks,
 * `features.ts` writes a unit's features, `phrases.ts` puts texts together, `storage.ts` remembers.
 *
 * Classes for any element: `ok`, `warn`, `bad` and `muted` on text, `mono` for bytes, `selectable`
 * for what may be copied, `actions` for a line of buttons, `spacer` between left and right,
 * `scroll` for what scrolls in a growing card, `empty` for an empty state; `hot`, `sel`, `child`
 * and `off` on table rows; `primary` and `danger` on buttons, and `of-box` on one that works on what
 * is typed in a box.
 */

export {
  type ChipKind,
  card,
  cardHeading,
  cardTitle,
  chartCard,
  chip,
  icon,
  kpi,
  logo,
  type MessageLine,
  messageLine,
  resetGraphsButton,
  row,
  sectionTitle,
  setChip,
  setText,
  statCard,
  subtitle,
} from "./ui/cards.ts";
export { isTyping, swallowNextClick } from "./ui/closingclick.ts";
export {
  help,
  type Option,
  rowFlips,
  segmented,
  select,
  setOptions,
  switchInput,
  toggle,
} from "./ui/controls.ts";
export {
  type Choice,
  chooseDialog,
  confirmDialog,
  dialogButtons,
  notice,
  openDialog,
  withdrawQuestions,
} from "./ui/dialog.ts";
export { type Child, el } from "./ui/element.ts";
export { type FactLine, factTable } from "./ui/facttable.ts";
export { type FoldableCard, foldableCard } from "./ui/fold.ts";
export { longTable } from "./ui/longtable.ts";
export { closeContextMenu, contextMenu } from "./ui/menu.ts";
export type { MenuItem, ValueItem } from "./ui/menuitems.ts";
export { installWheelRule } from "./ui/numberfields.ts";
export { progressBar } from "./ui/progress.ts";
export { moved, reorderRows } from "./ui/reorder.ts";
export { chooseRow, isAdding, keyboardRows } from "./ui/rows.ts";
export { saveButton } from "./ui/savebutton.ts";
export {
  differsFromSaved,
  matchesSaved,
  rememberSaved,
} from "./ui/saved.ts";
export { amountField, countField, frow, labelled, numberIn, switchLine } from "./ui/settings.ts";
export {
  type TableHeader,
  type TableRow,
  table,
} from "./ui/table.ts";
export { type ChartTheme, paletteColour, themeColors } from "./ui/theme.ts";
export { setTip } from "./ui/tooltip.ts";
export { pagesCovered } from "./ui/toplayer.ts";
export {
  type TreeColumn,
  type TreeRow,
  treeTable,
} from "./ui/treetable.ts";
export {
  bitsText,
  portDuplex,
  portRateBps,
  portSpeed,
  shortModel,
  unitKey,
  unitName,
} from "./ui/units.ts";
export { whileDisabled } from "./ui/whiledisabled.ts";
