import type { ThemeMode } from '@shared/data/preference'
import { MoonIcon, SunIcon } from 'lucide-react'
import { useEffect, useState } from 'react'

import { Button, cn, getForegroundColor, PopupHost, ToastHost } from '@renderer/components/kit'
import { CodeStyleProvider } from '@renderer/components/message/code/CodeStyleProvider'
import { ThemeContext } from '@renderer/hooks/useTheme'

import type { GallerySection } from './section'

const groups = [
  'Foundations',
  'Actions',
  'Fields',
  'Choices',
  'Overlays',
  'Feedback',
  'Layout',
  'Content',
] as const satisfies GallerySection['group'][]

const files = import.meta.glob<GallerySection>('./sections/*.tsx', { eager: true, import: 'default' })

const sections = Object.entries(files)
  .map(([path, section]) => ({ ...section, id: path.replace(/^.*\/|\.tsx$/g, '') }))
  .sort((a, b) => groups.indexOf(a.group) - groups.indexOf(b.group) || a.title.localeCompare(b.title))

const accents = ['#2563EB', '#0F766E', '#7C3AED', '#DB2777', '#EA580C', '#EAB308', '#334155']

/** `?theme=dark` and `?accent=7C3AED` open the page in that look; screenshots use them. */
const query = new URLSearchParams(location.search)

export function Gallery() {
  const [theme, setTheme] = useState<ThemeMode>(query.get('theme') === 'dark' ? 'dark' : 'light')
  const [accent, setAccent] = useState(query.has('accent') ? `#${query.get('accent')}` : accents[0]!)

  useEffect(() => {
    for (const element of [document.documentElement, document.body]) {
      element.classList.remove('light', 'dark')
      element.classList.add(theme)
    }
  }, [theme])

  useEffect(() => {
    const { style } = document.documentElement
    style.setProperty('--zs-theme-primary', accent)
    style.setProperty('--zs-theme-primary-foreground', getForegroundColor(accent))
  }, [accent])

  const toggleTheme = () => setTheme(theme === 'dark' ? 'light' : 'dark')
  return (
    <div className="flex h-dvh bg-sidebar">
      <aside className="flex w-52 shrink-0 flex-col gap-4 overflow-y-auto p-3">
        <header className="flex h-8 items-center justify-between pl-2">
          <h1 className="text-sm font-semibold">Gallery</h1>
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={theme === 'dark' ? 'Light theme' : 'Dark theme'}
            onClick={toggleTheme}
          >
            {theme === 'dark' ? <SunIcon aria-hidden /> : <MoonIcon aria-hidden />}
          </Button>
        </header>
        <div role="group" aria-label="Accent colour" className="flex gap-1.5 px-2">
          {accents.map((color) => (
            <button
              key={color}
              type="button"
              aria-label={color}
              aria-pressed={color === accent}
              className="size-4 rounded-full border border-black/10 aria-pressed:outline-2 aria-pressed:outline-offset-2 aria-pressed:outline-ring"
              style={{ background: color }}
              onClick={() => setAccent(color)}
            />
          ))}
        </div>
        <nav className="flex flex-col gap-4">
          {groups.map((group) => {
            const members = sections.filter((section) => section.group === group)
            if (members.length === 0) return null
            return (
              <div key={group} className="flex flex-col">
                <h2 className="px-2 pb-1 text-xs text-muted-foreground">{group}</h2>
                {members.map((section) => (
                  <a
                    key={section.id}
                    href={`#${section.id}`}
                    className="rounded-md px-2 py-1 text-sm text-foreground hover:bg-sidebar-accent"
                  >
                    {section.title}
                  </a>
                ))}
              </div>
            )
          })}
        </nav>
      </aside>
      <main
        className="relative my-2 mr-2 flex-1 overflow-y-auto rounded-xl border bg-background shadow-xs"
        tabIndex={-1}
      >
        {/* No setting knows of the gallery's theme. */}
        <ThemeContext value={{ theme, settedTheme: theme, setTheme, toggleTheme }}>
          <CodeStyleProvider>
            {sections.map(({ id, title, Examples }, index) => (
              <article
                key={id}
                id={id}
                data-section={id}
                className={cn('flex flex-col gap-6 px-8 py-8', index > 0 && 'border-t')}
              >
                <h2 className="text-xl font-semibold">{title}</h2>
                <Examples />
              </article>
            ))}
          </CodeStyleProvider>
        </ThemeContext>
      </main>
      <PopupHost />
      <ToastHost />
    </div>
  )
}
