/** The file with all that it imports, as one text of JavaScript. */
declare module '*?bundled' {
  const code: string
  export default code
}
