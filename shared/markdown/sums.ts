/**
 * Whether two dollars belong to sums of money and not to a formula: "$50 (about R$ 250)", "$5-$10", "$ 5 or $ 10". Behind
 * the sign of a currency there is always a sum: "R$65".
 */
export function isBetweenSums(before: string, between: string): boolean {
  if (/^\s\d/.test(between)) return true
  if (!/^\d/.test(between)) return false
  if (/[A-Z]$/.test(before) || /^[\d.,]+\s?[-–—/]$/.test(between)) return true
  const isForce = /^[\d.,]+\s*[A-Z]+$/.test(between) // Or another unit: "$5 N$".
  return /[\s(][A-Z]{1,3}$/.test(between) && !isForce && !/[\\^_={}+*]/.test(between)
}
