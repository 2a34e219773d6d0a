import { extendTailwindMerge } from 'tailwind-merge'

type ClassFlags = Record<string, unknown>
export type ClassInput = string | number | bigint | boolean | null | undefined | ClassFlags | ClassInput[]

/** Joins class names; lists are flattened, records give the keys whose flag is set. */
export function classNames(...inputs: ClassInput[]): string {
  const names: string[] = []
  for (const input of inputs) {
    if (!input || input === true) continue
    if (Array.isArray(input)) names.push(classNames(...input))
    else if (typeof input === 'object') names.push(...Object.keys(input).filter((key) => input[key]))
    else names.push(String(input))
  }
  return names.filter(Boolean).join(' ')
}

const resolveConflicts = extendTailwindMerge({ extend: { theme: { text: ['2xs'], shadow: ['lit'] } } })

/** Joins class names; of two utility classes that set the same property the later one wins. */
export function cn(...inputs: ClassInput[]): string {
  return resolveConflicts(classNames(...inputs))
}
