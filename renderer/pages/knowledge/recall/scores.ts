import { formatDecimal, formatPercent } from '@renderer/i18n/formats'

export const formatRecallScore = (score: number): string => formatDecimal(score, 2)
export const formatRecallPercent = formatPercent
