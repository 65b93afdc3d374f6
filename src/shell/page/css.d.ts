/** The bundler hands a style sheet over as its text. */
declare module "*.css" {
  const text: string;
  export = text;
}
