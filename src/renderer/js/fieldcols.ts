export {
  columnsFrom,
  DEFAULT_COLUMNS,
  FIELD_DRAG,
  fieldColumn,
  PINNED,
  pathOf,
  placeColumn,
} from "./fieldcols/columns.ts";
export { cellValue, labelOf, layersOf, resolvePath } from "./fieldcols/fields.ts";
