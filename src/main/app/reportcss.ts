/** The report's layout, on paper and on a screen. */
export const REPORT_CSS = `
@page { size: A4; margin: 14mm 12mm; }

:root { color-scheme: light; }
html, body { margin: 0; padding: 0; background: #fff; }
body {
  color: #1c2026;
  font: 10.5pt/1.5 "Segoe UI", system-ui, sans-serif;
  -webkit-print-color-adjust: exact;
  print-color-adjust: exact;
}
.report { counter-reset: entry; }

h1 {
  margin: 0 0 2mm;
  font-size: 19pt;
  font-weight: 600;
  line-height: 1.2;
  overflow-wrap: anywhere;
}
h2 {
  margin: 0;
  font-size: 12pt;
  font-weight: 600;
  letter-spacing: 0.06em;
  text-transform: uppercase;
}
h3 {
  margin: 6mm 0 1.5mm;
  color: #1f43a2;
  font-size: 10pt;
  font-weight: 600;
  break-after: avoid;
}

.r-cover { padding-top: 14mm; break-after: page; }
.r-logo { display: block; width: 46mm; margin-bottom: 22mm; }
.r-cover h1 { margin-bottom: 3mm; font-size: 30pt; letter-spacing: -0.01em; }
.r-sub { margin: 0 0 10mm; color: #1f43a2; font-size: 13pt; }
.r-when { margin: 0 0 16mm; color: #69717d; }
.r-toc-title { margin-bottom: 2mm; }
.r-toc { margin: 0 0 18mm; padding: 0; columns: 2; column-gap: 12mm; list-style: none; }
.r-toc li {
  padding: 1.1mm 0;
  border-bottom: 0.5pt solid #dfe3e9;
  break-inside: avoid;
  counter-increment: entry;
}
.r-toc li::before { color: #8a9099; content: counter(entry) ". "; }

.r-section + .r-section { margin-top: 7mm; }
.r-head {
  display: flex;
  align-items: baseline;
  justify-content: space-between;
  margin-bottom: 3mm;
  padding-bottom: 1mm;
  border-bottom: 1.5pt solid #1f43a2;
  break-after: avoid;
}
.r-head span { color: #69717d; font-size: 8.5pt; }
.r-note { margin: 2mm 0; color: #474e59; white-space: pre-wrap; }

table { width: 100%; border-collapse: collapse; }
th, td { text-align: left; vertical-align: top; }

.r-facts { margin-bottom: 2mm; break-inside: avoid; }
.r-facts th { width: 42%; padding: 1.2mm 4mm 1.2mm 0; color: #69717d; font-weight: 400; }
.r-facts td { padding: 1.2mm 0; overflow-wrap: anywhere; }
.r-facts tr:not(:last-child) > * { border-bottom: 0.5pt solid #dfe3e9; }
.r-meta { margin-bottom: 6mm; }
.r-meta th { width: 1%; padding-right: 8mm; white-space: nowrap; }
.r-cover .r-meta { max-width: 120mm; }

.r-table { margin-bottom: 3mm; font-size: 9.5pt; }
.r-table th {
  padding: 1.2mm 2mm 1.2mm 0;
  border-bottom: 1pt solid #a9b0ba;
  color: #323842;
  font-weight: 600;
  vertical-align: bottom;
}
.r-table td { padding: 1.1mm 2mm 1.1mm 0; border-bottom: 0.5pt solid #dfe3e9; }
.r-table tbody tr:nth-child(even) { background: #f5f7fa; }
.r-table tr { break-inside: avoid; }
/* No page begins or ends with a single row of a table. */
.r-table tbody tr:nth-child(-n + 2), .r-table tbody tr:nth-last-child(2) { break-after: avoid; }
.r-table .r-r { font-variant-numeric: tabular-nums; text-align: right; }
.r-table .r-r + :not(.r-r) { padding-left: 3mm; }

/* A picture brings its size on the screen along, and keeps its shape when that is too wide. */
.r-chart {
  box-sizing: border-box;
  display: block;
  max-width: 100%;
  height: auto !important;
  margin-bottom: 3mm;
  border: 0.4pt solid #e9ecf0;
  border-radius: 2mm;
  break-inside: avoid;
}
.r-lines { margin: -2mm 0 3mm; font-size: 8.5pt; break-before: avoid; }
.r-lines span { margin-right: 5mm; }
.r-lines i { display: inline-block; width: 6mm; margin-right: 1.5mm; vertical-align: middle; }
.r-span { margin: -2mm 0 3mm; color: #69717d; font-size: 8.5pt; break-before: avoid; }

@media screen {
  .report { max-width: 190mm; margin: 0 auto; padding: 12mm 8mm 20mm; }
  .r-cover { margin-bottom: 16mm; }
}
`;
