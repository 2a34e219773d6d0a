import { useEffect, useState } from 'react'

/** What a node asks of the editor's dialogs; the one that is shown answers. */
export function useRequest<Request>(event: string): [Request | undefined, () => void] {
  const [request, setRequest] = useState<Request>()
  useEffect(() => {
    const take = ({ detail }: Event & { detail?: Request }) => setRequest(detail)
    window.addEventListener(event, take)
    return () => window.removeEventListener(event, take)
  }, [event])
  return [request, () => setRequest(undefined)]
}
