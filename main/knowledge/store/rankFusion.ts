const RRF_K = 60

/**
 * One list of two: what stands high in either comes first. `alpha` is the weight of the first list. Of a match that is
 * in both, the first one's stays, with the new score.
 */
export function fuseWithRrf<Match extends { unitId: number; score: number }>(
  byVector: readonly Match[],
  byWords: readonly Match[],
  alpha: number,
  topK: number,
): Match[] {
  const fused = new Map<number, Match>()
  const add = (matches: readonly Match[], weight: number) => {
    for (const [position, match] of matches.entries()) {
      const score = weight / (RRF_K + position + 1)
      const known = fused.get(match.unitId)
      fused.set(match.unitId, { ...(known ?? match), score: (known?.score ?? 0) + score })
    }
  }
  add(byVector, alpha)
  add(byWords, 1 - alpha)
  return [...fused.values()].sort((one, other) => other.score - one.score).slice(0, topK)
}
