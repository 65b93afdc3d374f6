/*
 * Runs the block renderer and the document builder on small inputs and checks the HTML they give
 * as text. Rendered blocks go on into sections, and the cover's range of time is then checked
 * against the charts in them. The shared chart stays as it is: tests spread it into new objects
 * with other lines or another span. Expected times go through toLocaleString as the rendered ones
 * do, so the results do not hang on the machine's language or time zone.
 */
import { expect, it } from "vitest";
import { bitsText } from "../ui/units.ts";
import { type ChartBlock, facts, note, table } from "./blocks.ts";
import { buildDocument, renderBlocks } from "./document.ts";

const chart: ChartBlock = {
  kind: "chart",
  title: "Load",
  image: "data:image/png;base64,AA==",
  width: 940,
  height: 200,
  span: [60_000, 120_000],
};

it("writes blocks with every text escaped and empty rows dropped", () => {
  const html = renderBlocks([
    facts("Unit", [["Alias", 'a<b & "c"'], null, false, ["Frames", 3]]),
    null,
    note("<b>"),
  ]);
  // The missing block still takes its place in the join, which is why two line breaks stand
  // between the table and the note.
  expect(html).toBe(
    '<h3>Unit</h3><table class="r-facts"><tr><th>Alias</th><td>a&lt;b &amp; &quot;c&quot;</td></tr>' +
      '<tr><th>Frames</th><td>3</td></tr></table>\n\n<p class="r-note">&lt;b&gt;</p>',
  );
});

it("names a chart's lines where there are several", () => {
  const lines = [
    { name: "< 64", color: "#111111" },
    { name: "Peak", color: "#222222", dashed: true },
  ];
  const html = renderBlocks([{ ...chart, lines }]);
  expect(html).toContain('<i style="border-top:2px solid #111111"></i>&lt; 64</span>');
  expect(html).toContain("2px dashed #222222");
  // With one line left no names are written at all.
  expect(renderBlocks([{ ...chart, lines: lines.slice(1) }])).not.toContain("Peak");
});

it("sets columns of figures to the right, their headers too", () => {
  const right = (...column: (string | number | null)[]) =>
    renderBlocks([
      table(
        "",
        ["Column"],
        column.map((cell) => [cell]),
      ),
    ]).includes('<th class="r-r">');
  expect(right("1 204 811", "—", "", 4)).toBe(true);
  expect(right("12.5 %", "3 s", "-0,5 Gb/s", null)).toBe(true);
  expect(right(...[2, 2e4, 2e7, 2e9].map(bitsText))).toBe(true);
  expect(right("1 204", "link up")).toBe(false);
  // Digits and dots pass, but the x behind them is no unit the pattern knows.
  expect(right("10.0.0.1 x")).toBe(false);
  // Without rows there is nothing to judge by, so the header gets no class.
  expect(right()).toBe(false);
  // This many rows could overflow the stack if the column count spread them as arguments into one
  // call.
  const long = Array.from({ length: 200_000 }, () => [1]);
  expect(renderBlocks([table("", ["Column"], long)])).toContain('<th class="r-r">');
});

it("puts a cover before the sections", () => {
  const sections = [
    { title: "Logs", html: "" },
    { title: "A & B", html: renderBlocks([chart, { ...chart, span: [0, 90_000] }]) },
  ];
  const dev = { name: "Kelvane Heron+", model: "Heron+", mac: "3c:ef:8c:00:12:aa", fpga: 48 };
  const t = (text: string) => text.toUpperCase();
  const made = buildDocument({ sections, dev, appVersion: "5.1", title: "R&D", t });
  expect(made.title).toBe("R&D");
  expect(made.head.match(/%LOGO%/g)).toHaveLength(1);
  expect(made.head).toContain("<h1>R&amp;D</h1>");
  expect(made.head).toContain('<p class="r-sub">Kelvane Heron+ · 3c:ef:8c:00:12:aa</p>');
  // The spans are 60000 to 120000 and 0 to 90000, so the cover takes its start from the second
  // chart and its end from the first.
  const covered = [0, 120_000].map((at) => new Date(at).toLocaleString());
  const when = /<br>COVERING (.*)<\/p>/.exec(made.head)?.[1];
  expect(when?.replace(/<.*?>/g, "")).toBe(covered.join(" → "));
  expect(made.head).toContain("<li>Logs</li><li>A &amp; B</li>");
  expect(made.head).toContain("<tr><th>CAPTURE ENGINE</th><td>0048</td></tr>");
  expect(made.head).toContain("<tr><th>DRIVER</th><td>-</td></tr>");
  expect(made.body).toContain('<div class="r-head"><h2>A &amp; B</h2></div><h3>Load</h3><img');

  const bare = buildDocument({ sections: [], dev: null, appVersion: "5.1", title: "" });
  expect(bare.head).toContain('<p class="r-sub"></p>');
  expect(bare.head).not.toContain("Covering");
});
