/** The same icons as those of the package itself, which declares no types for this file. */
declare module 'lucide-react/dist/cjs/lucide-react.js' {
  const icons: Readonly<Record<string, import('lucide-react').LucideIcon | undefined>>
  export = icons
}
