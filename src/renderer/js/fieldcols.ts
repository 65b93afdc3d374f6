export {
  columnsFrom,
  DEFAULT_COLUMNS,
  fieldColumn,
  PINNED,
  pathOf,
  placeColumn,
} from "./fieldcols/columns.ts";
export { cellValue, labelOf, layersOf, resolvePath } from "./fieldcols/fields.ts";
