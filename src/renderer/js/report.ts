/** Reports: the blocks pages make, charts as pictures, and the finished document. */

export {
  type ChartBlock,
  type Fact,
  type FactsBlock,
  facts,
  type NoteBlock,
  note,
  type ReportBlock,
  type ReportCell,
  type TableBlock,
  table,
} from "./report/blocks.ts";
export {
  buildDocument,
  type ReportContents,
  type ReportSection,
  renderBlocks,
} from "./report/document.ts";
export { chartOf, chartsOf, type ReportableChart } from "./report/pictures.ts";
