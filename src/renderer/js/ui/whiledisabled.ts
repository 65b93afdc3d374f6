/**
 * Disables a button until the work it started has ended. A disabled button loses the keyboard's
 * focus, so it gets that back, unless the user has gone on meanwhile.
 */
export async function whileDisabled<Answer>(
  button: HTMLButtonElement,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const focused = document.activeElement === button;
  button.disabled = true;
  try {
    return await work();
  } finally {
    button.disabled = false;
    if (focused && document.activeElement === document.body) button.focus();
  }
}
