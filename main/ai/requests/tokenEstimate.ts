/** Roughly how many tokens a text is: four letters of Latin script make one, other characters nearly one each. */
export function estimateTokenCount(text: string): number {
  let others = 0
  for (let at = 0; at < text.length; at += 1) if (text.charCodeAt(at) > 0x2ff) others += 1
  return Math.ceil((text.length - others) / 4 + others * 0.8)
}
