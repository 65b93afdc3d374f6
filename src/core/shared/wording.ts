/**
 * Marks a text that is written outside the window and translated where the window shows it. The
 * dictionaries are kept by these marks: a text without one is shown in English in every language.
 */
export const wording = <Text extends string>(text: Text): Text => text;
