/** "Recipes" becomes "Recipes 2", so that what is made from something can be told from it. */
export function nextFreeName(name: string, taken: readonly string[]): string {
  const stem = name.replace(/ \d+$/, '')
  let number = 2
  while (taken.includes(`${stem} ${number}`)) number += 1
  return `${stem} ${number}`
}
