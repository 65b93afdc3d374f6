/** Runs scripts in Windows' own shell. */

import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";

/** PowerShell takes typographic quotation marks for apostrophes too. */
export const quoted = (text: string) => `'${text.replace(/['\u2018-\u201B]/g, "$&$&")}'`;

/** Handed over encoded, a script needs no quoting on top of PowerShell's own. */
const commandLine = (script: string) => [
  "-NoProfile",
  "-NonInteractive",
  "-ExecutionPolicy",
  "Bypass",
  "-EncodedCommand",
  Buffer.from(script, "utf16le").toString("base64"),
];

function executable(): string {
  const installed = join(
    process.env.SystemRoot ?? "",
    "System32",
    "WindowsPowerShell",
    "v1.0",
    "powershell.exe",
  );
  return process.env.SystemRoot && existsSync(installed) ? installed : "powershell.exe";
}

/** Never fails: why a run failed is in its answer, beside what it printed. */
export function runPowerShell(
  script: string,
  timeout: number,
): Promise<{ failure: string; output: string }> {
  return new Promise((resolve) => {
    execFile(
      executable(),
      commandLine(script),
      { timeout, windowsHide: true, encoding: "utf8" },
      (error, output) => resolve({ failure: error?.message ?? "", output }),
    );
  });
}

/**
 * A script that runs another with administrator rights. That one prints nowhere: it answers in a
 * file, and so does this one when the user refuses.
 */
export const elevated = (script: string, answerFile: string) => `
$ErrorActionPreference = 'Stop'
try {
  $arguments = ${commandLine(script).map(quoted).join(", ")}
  Start-Process ${quoted(executable())} -ArgumentList $arguments -Verb RunAs -WindowStyle Hidden -Wait
} catch {
  @{ ok = $false; code = 'cancelled'; error = $_.Exception.Message } | ConvertTo-Json -Compress |
    Set-Content -LiteralPath ${quoted(answerFile)} -Encoding UTF8
}
`;
