import type { ReactNode } from 'react'

import {
  Dialog,
  DialogContent,
  DialogTitle,
  Scrollbar,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  UnsavedInput,
} from '../../kit'

interface ResourceEditDialogProps {
  open: boolean
  onOpenChange: (isOpen: boolean) => void
  title: string
  children: ReactNode
}

/** The frame in which assistants and agents are edited. */
export function ResourceEditDialog({ open, onOpenChange, title, children }: ResourceEditDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="xl"
        aria-describedby={undefined}
        className="flex h-[min(38rem,calc(100%-2rem))] flex-col gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="px-6 pt-5 pb-3 text-base">{title}</DialogTitle>
        {children}
      </DialogContent>
    </Dialog>
  )
}

interface EditSection {
  id: string
  label: string
  content: ReactNode
}

interface EditSectionsProps {
  sections: readonly EditSection[]
  initialTab?: string
  /** Why the last change isn't stored; it stands below them. */
  error?: ReactNode
}

export function EditSections({ sections, initialTab, error }: EditSectionsProps) {
  const first = sections.find(({ id }) => id === initialTab) ?? sections[0]!
  return (
    <>
      <Tabs orientation="vertical" defaultValue={first.id} className="flex min-h-0 flex-1 flex-row gap-0">
        <TabsList className="w-40 shrink-0 justify-start gap-0.5 bg-transparent px-3">
          {sections.map(({ id, label }) => (
            <TabsTrigger
              key={id}
              value={id}
              // The sections come after the dialog, whose button that closes it would keep the keyboard.
              autoFocus={id === first.id}
              className="justify-start data-[state=active]:bg-secondary data-[state=active]:shadow-none"
            >
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
        {sections.map(({ id, content }) => (
          <TabsContent key={id} value={id} className="m-0 min-w-0 flex-1">
            <Scrollbar className="scroll-fade h-full pr-6 pb-6 pl-1">{content}</Scrollbar>
          </TabsContent>
        ))}
      </Tabs>
      <UnsavedInput when={Boolean(error)} />
      {error && (
        <p role="alert" className="border-t px-6 py-3 text-sm text-destructive">
          {error}
        </p>
      )}
    </>
  )
}
