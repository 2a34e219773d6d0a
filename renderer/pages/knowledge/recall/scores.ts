export const formatRecallScore = (score: number): string => score.toFixed(2)
export const formatRecallPercent = (score: number): string => `${Math.round(score * 100)} %`
