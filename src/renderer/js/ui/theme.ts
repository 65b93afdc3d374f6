/** The colours charts draw with, as the style sheet of the theme in force gives them. */

export interface ChartTheme {
  /** The card behind the chart. */
  surface: string;
  axis: string;
  grid: string;
  /** The plot's faint ground and its alternate bands. */
  band: string;
  text: string;
  tipBg: string;
  tipBorder: string;
  /** Event and point marks, and one singled out among them. */
  mark: string;
  markHot: string;
  ok: string;
  warn: string;
  /** In the order a chart uses them. */
  series: string[];
}

/** A colour by its name in the palette (`muted`, `bad`, `surface`), as the theme in force has it. */
export const paletteColour = (name: string, of: Element = document.documentElement): string =>
  getComputedStyle(of).getPropertyValue(`--${name}`).trim();

/** Asked anew after every change of theme. */
export function themeColors(of?: Element): ChartTheme {
  const token = (name: string) => paletteColour(name, of);
  return {
    surface: token("surface-card"),
    axis: token("chart-axis"),
    grid: token("chart-grid"),
    band: token("chart-band"),
    text: token("text"),
    tipBg: token("tip-bg"),
    tipBorder: token("tip-border"),
    mark: token("series-5"),
    markHot: token("warn"),
    ok: token("ok"),
    warn: token("warn"),
    series: [1, 2, 3, 4, 5].map((place) => token(`series-${place}`)),
  };
}
