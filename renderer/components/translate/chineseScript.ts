/** Each script has letters that the character set of the other lacks; those of both weigh nothing. */
export function isTraditionalChinese(text: string): boolean {
  // The second half of GBK's table is the older set of simplified letters alone.
  const simplified = lettersOf('gbk', [0xb0, 0xf7], [0xa1, 0xfe])
  const traditional = lettersOf('big5', [0xa4, 0xc6], [0x40, 0xfe])
  let balance = 0
  for (const [letter] of text.matchAll(/\p{Script=Han}/gu))
    balance += Number(traditional.has(letter)) - Number(simplified.has(letter))
  return balance > 0
}

type Range = readonly [first: number, last: number]

/** What two bytes within these ranges stand for. */
function lettersOf(encoding: string, [firstRow, lastRow]: Range, [first, last]: Range): Set<string> {
  const bytes: number[] = []
  for (let row = firstRow; row <= lastRow; row += 1)
    for (let place = first; place <= last; place += 1) bytes.push(row, place)
  return new Set(new TextDecoder(encoding).decode(new Uint8Array(bytes)))
}
