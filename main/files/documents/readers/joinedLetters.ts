const LETTERS = /[\u0621-\u063A\u0641-\u064A\u0671-\u06D3]/g
const lettersOf = (text: string): string => (text.normalize('NFKC').match(LETTERS) ?? []).join('')

/** Whether two of them may have come out in the wrong order. */
export const mayBeTurned = (text: string): boolean => /[اأإآ]ل/.test(text.normalize('NFKC'))

/** The same for both orders. */
const withoutOrder = (text: string): string =>
  text.replace(/[لاأإآ]+/g, (run) => Array.from(run).toSorted().join(''))

/**
 * Arabic fonts print "لا" as one letter. The reader of the file turns it round with its line, which is printed from the left:
 * "الأول" came out as "األول", and three ("ثلاثة") as the third. `printed` are the letters of the page, in the order of the file.
 */
export function turnJoinedLetters<Piece extends { str: string }>(
  pieces: readonly Piece[],
  printed: readonly string[],
): Piece[] {
  const all = printed.map(lettersOf).filter(Boolean)
  let at = 0
  return pieces.map((piece) => {
    const read = lettersOf(piece.str)
    let own = ''
    for (; own.length < read.length && at < all.length; at += 1) own = all[at]! + own
    if (own === read || withoutOrder(own) !== withoutOrder(read)) return piece
    let next = 0
    return { ...piece, str: piece.str.normalize('NFKC').replace(LETTERS, () => own[next++]!) }
  })
}
