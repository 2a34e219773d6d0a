import * as lucide from 'lucide-react'
import type { LucideIcon } from 'lucide-react'

export const allIcons = lucide as unknown as Readonly<Record<string, LucideIcon | undefined>>
