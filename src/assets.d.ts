/** A view imports its stylesheet for the build to bundle. `with { type: 'text' }` gives the text itself. */
declare module '*.css' {
  const text: string;
  export default text;
}
