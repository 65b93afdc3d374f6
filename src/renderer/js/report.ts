/** Reports: the blocks pages make, charts as pictures, and the finished document. */

export {
  type Fact,
  type FactsBlock,
  facts,
  note,
  type ReportBlock,
  table,
} from "./report/blocks.ts";
export {
  buildDocument,
  type ReportSection,
  renderBlocks,
} from "./report/document.ts";
export { chartOf, chartsOf } from "./report/pictures.ts";
