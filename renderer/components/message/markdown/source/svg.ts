/** Markdown ends a piece of HTML at the first empty line, and drawings are often written with some. */
export const removeSvgEmptyLines = (text: string): string =>
  text.replace(/<svg[^]*?<\/svg>/g, (svg) => svg.replace(/^[^\S\n]*\n/gm, '').replace(/\n[^\S\n]*$/, ''))
