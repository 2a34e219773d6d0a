import type { LucideIcon } from 'lucide-react'

type IconSet = Readonly<Record<string, LucideIcon | undefined>>

let loading: Promise<IconSet> | null = null
let loaded: IconSet | null = null

/** The whole icon set, some hundred kilobytes: loaded when an icon is first asked for by its name. */
export function loadIconSet(): Promise<IconSet> {
  loading ??= import('./allIcons').then(
    ({ allIcons }) => (loaded = allIcons),
    (error: unknown) => {
      loading = null
      throw error
    },
  )
  return loading
}

export const getLoadedIconSet = (): IconSet | null => loaded

/** Finds an icon by its name: "wand-sparkles" is exported as WandSparklesIcon. */
export function iconOf(set: IconSet, name: string): LucideIcon | undefined {
  if (!/^[a-z]+(?:-[a-z\d]+)*$/.test(name)) return undefined
  return set[`${name.replace(/(?:^|-)(.)/g, (_, first: string) => first.toUpperCase())}Icon`]
}

/** Whether the icon set has a glyph of this name, such as "wand-sparkles". */
export async function isIconName(name: string): Promise<boolean> {
  return iconOf(await loadIconSet(), name) !== undefined
}
