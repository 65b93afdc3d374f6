/** Starts the window. */

import "./locale.ts";
import { getLang, onLangChange } from "./i18n.ts";
import { takeDevices, takeReading, takeSelfTest } from "./shell/feed.ts";
import { importFromWireshark } from "./shell/imports.ts";
import { readPageCode, withPages } from "./shell/pagecode.ts";
import { nextPicture } from "./shell/picture.ts";
import { renderRecovery } from "./shell/recovery.ts";
import { exportReport } from "./shell/reports.ts";
import { renderScreen } from "./shell/screen.ts";
import { drawnBy, redraw, shell } from "./shell/state.ts";
import { renderTabs } from "./shell/tabs.ts";
import { startTheme } from "./shell/theme.ts";
import { mark } from "./shell/timing.ts";
import { relanguage } from "./shell/views.ts";
import { installWheelRule } from "./ui.ts";

/** A window started for frames from Wireshark has them waiting from its first moment. */
const IMPORT_AFTER_MS = 1500;

mark("modules loaded");
document.documentElement.lang = getLang();
startTheme();

// for a bench or a script that drives the window: a report without the file dialog
Object.assign(window, { kvReport: exportReport });

kelvane.onDevices(takeDevices);
kelvane.onSample((reading) => withPages(() => takeReading(reading)));
kelvane.onSelfTest((message) => withPages(() => takeSelfTest(message)));
kelvane.onPktgenImport(() => withPages(importFromWireshark));
setTimeout(withPages, IMPORT_AFTER_MS, importFromWireshark);

installWheelRule();
drawnBy(renderTabs, renderRecovery, renderScreen);
redraw();
mark("home rendered");
// whoever asked for a page does not wait for the sight of Home
void (shell.landing ? readPageCode() : nextPicture().then(readPageCode));
onLangChange(relanguage);
