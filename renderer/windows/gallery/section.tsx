import type { ComponentType, ReactNode } from 'react'

import { cn } from '@renderer/components/kit'

/**
 * What a file of `sections/` exports as its default. The gallery finds the files by itself and lists them
 * by group and title. `tools/galleryShots.ts` takes a picture of each, and one more for every element marked
 * `data-shot="name"`, pressed; `data-shot-by="hover"` or `"contextmenu"` opens it in another way.
 */
export interface GallerySection {
  title: string
  group: 'Foundations' | 'Actions' | 'Fields' | 'Choices' | 'Overlays' | 'Feedback' | 'Layout' | 'Content'
  Examples: ComponentType
}

interface ExampleProps {
  title: string
  /** What a developer should know that the example doesn't show. */
  note?: ReactNode
  /** Classes of the box around the examples. */
  className?: string
  children: ReactNode
}

/** One state or variant of a component, with its name. */
export function Example({ title, note, className, children }: ExampleProps) {
  return (
    <section className="flex min-w-0 flex-col gap-2.5">
      <h3 className="text-xs font-medium text-muted-foreground">{title}</h3>
      <div className={cn('flex flex-wrap items-center gap-3', className)}>{children}</div>
      {note && <p className="max-w-prose text-xs text-foreground-tertiary">{note}</p>}
    </section>
  )
}
