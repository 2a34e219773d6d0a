import { Skeleton } from '@renderer/components/kit'

/** Stands for the text until it is there. */
export const NotesEditorLoading = ({ label }: { label: string }) => (
  <div
    role="status"
    aria-live="polite"
    data-ui="notes.editor-loading.status"
    className="mx-auto flex w-full max-w-168 flex-col gap-3 px-5 py-6"
  >
    <span className="sr-only">{label}</span>
    <Skeleton className="h-4 w-full" />
    <Skeleton className="h-4 w-full" />
    <Skeleton className="h-4 w-2/3" />
  </div>
)
