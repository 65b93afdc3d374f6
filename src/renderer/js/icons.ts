/**
 * The window's drawings, all on a square of 24 units with one stroke. They take the colour of the
 * text around them and fill the box they are put in.
 */

const drawing = (shapes: string): string =>
  `<svg viewBox="0 0 24 24" width="100%" height="100%" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shapes}</svg>`;

const SHEET =
  '<path d="M14 3.5H7.5a2 2 0 0 0-2 2v13a2 2 0 0 0 2 2h9a2 2 0 0 0 2-2V8z"/><path d="M14 3.5V8h4.5"/>';

export const ICONS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    dashboard:
      '<rect x="4" y="4" width="6.6" height="6.6" rx="1.8"/><rect x="13.4" y="4" width="6.6" height="6.6" rx="1.8"/><rect x="4" y="13.4" width="6.6" height="6.6" rx="1.8"/><rect x="13.4" y="13.4" width="6.6" height="6.6" rx="1.8"/>',
    statistics:
      '<rect x="4" y="12.5" width="4" height="7.5" rx="1.2"/><rect x="10" y="4" width="4" height="16" rx="1.2"/><rect x="16" y="8.5" width="4" height="11.5" rx="1.2"/>',
    microburst: '<path d="M3 13.5h5l1.6 4L12.8 4l2.4 9.5H21"/>',
    ports:
      '<path d="M8 4.5v15"/><path d="M4.5 16 8 19.5l3.5-3.5"/><path d="M16 19.5v-15"/><path d="M12.5 8 16 4.5 19.5 8"/>',
    tunnel:
      '<path d="M3.5 19.5V12a8.5 8.5 0 0 1 17 0v7.5"/><path d="M7.5 19.5V12a4.5 4.5 0 0 1 9 0v7.5"/><path d="M12 11.5v7.5"/><path d="M10 17l2 2 2-2"/>',
    cable_tester: '<path d="M3 12h4.5l1.5-5 3 10 3-10 1.5 5H21"/>',
    packet_gen:
      '<rect x="9" y="6" width="12" height="12" rx="2.2"/><path d="M3 9.5h3"/><path d="M3 14.5h3"/><path d="M13 12h4"/>',
    link_scope:
      '<rect x="3" y="4.5" width="18" height="15" rx="2.2"/><path d="M6 8.5c3.5 0 4 7 6 7s2.5-7 6-7"/><path d="M6 15.5c3.5 0 4-7 6-7s2.5 7 6 7"/>',
    filters: '<path d="M4 5h16l-6.2 7.4V18l-3.6 2v-7.6z"/>',
    capture:
      '<circle cx="12" cy="12" r="8.5"/><circle cx="12" cy="12" r="3.4" fill="currentColor" stroke="none"/>',
    logs: `${SHEET}<path d="M8.5 12.5h7"/><path d="M8.5 16h7"/>`,
    timing: '<circle cx="12" cy="12" r="8.5"/><path d="M12 7v5l3.4 2"/>',
    device:
      '<rect x="6" y="6" width="12" height="12" rx="2.2"/><rect x="10" y="10" width="4" height="4" rx="0.8"/><path d="M10 3v3M14 3v3M10 18v3M14 18v3M3 10h3M3 14h3M18 10h3M18 14h3"/>',
    counters:
      '<path d="M9.5 6.5H20M9.5 12H20M9.5 17.5H20"/><path d="M5 6.5h.01M5 12h.01M5 17.5h.01" stroke-width="2.6"/>',
    home: '<path d="M4 11 12 4l8 7"/><path d="M6 9.5V19a1 1 0 0 0 1 1h10a1 1 0 0 0 1-1V9.5"/><path d="M10 20v-5.5h4V20"/>',
    play: '<path d="M8 5.5v13l10.5-6.5z"/>',
    stop: '<rect x="6.5" y="6.5" width="11" height="11" rx="2" fill="currentColor" stroke="none"/>',
    report: `${SHEET}<path d="M8.5 12.5h7"/><path d="M8.5 16h4.5"/>`,
    edit: '<path d="M4.5 19.5l1-4.2L16.3 4.5a1.7 1.7 0 0 1 2.4 0l.8.8a1.7 1.7 0 0 1 0 2.4L8.7 18.5z"/><path d="M14.5 6.3l3.2 3.2"/>',
    traffic:
      '<path d="M3.5 19.5h17"/><path d="M3.5 13.5c2.8 0 2.8-7 5.7-7s2.8 7 5.6 7 2.8-4.5 5.7-4.5"/>',
    sfp: '<rect x="4.5" y="8" width="15" height="11.5" rx="2"/><path d="M8 8V4.5M10.7 8V4.5M13.3 8V4.5M16 8V4.5"/>',
  }).map(([name, shapes]) => [name, drawing(shapes)]),
);

/** The mark: a link running through, and what is copied off it to both sides. */
export const LOGO = drawing(
  '<path d="M7 3.5v17"/><path d="M17.5 4.5 7.8 12l9.7 7.5"/><circle cx="18.5" cy="3.8" r="0.9" fill="currentColor"/><circle cx="18.5" cy="20.2" r="0.9" fill="currentColor"/>',
);
