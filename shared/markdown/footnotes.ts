/** For the maker of HTML: a line above the notes, in place of an English heading and of ways back that lead nowhere on paper. */
export const PLAIN_FOOTNOTES = {
  footnoteLabel: ' ',
  footnoteLabelTagName: 'hr',
  footnoteLabelProperties: {},
  footnoteBackContent: () => '',
}
