import { useEffect } from 'react'

/** What window lists and screen readers call the window. */
export function useWindowTitle(title: string | undefined): void {
  useEffect(() => {
    if (title) document.title = title
  }, [title])
}
