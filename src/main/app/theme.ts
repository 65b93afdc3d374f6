/** The light or dark look, which the window's frame and menus share with the page. */

import type { AppContext, AppHandlers } from "./context.ts";

export function themeHandlers({ shell: { theme } }: AppContext) {
  const getTheme = () => ({ dark: theme.dark });
  return {
    getTheme,
    async setTheme(mode) {
      await theme.setSource(mode === "light" || mode === "dark" ? mode : "system");
      return getTheme();
    },
  } satisfies Partial<AppHandlers>;
}
