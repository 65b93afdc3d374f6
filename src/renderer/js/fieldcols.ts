export {
  columnsFrom,
  DEFAULT_COLUMNS,
  fieldColumn,
  PINNED,
  placeColumn,
} from "./fieldcols/columns.ts";
