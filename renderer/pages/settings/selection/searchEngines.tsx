import { SEARCH_ENGINES, searchEngineOf } from '@shared/data/selection/searchEngines'
import { GlobeIcon } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'

import { mergeUiProps } from '@renderer/components/kit'

function LogoBing(props: ComponentProps<'svg'>) {
  return (
    <svg
      width="1em"
      height="1em"
      viewBox="0 0 24 24"
      fill="currentColor"
      {...mergeUiProps(props, 'settings.logo-bing')}
    >
      <path d="M3 3h8.5v8.5H3zM12.5 3H21v8.5h-8.5zM3 12.5h8.5V21H3zM12.5 12.5H21V21h-8.5z" />
    </svg>
  )
}

export function getSearchEngineInfo(engine?: string): { icon: ReactNode; name: string } {
  const id = searchEngineOf(engine)
  const icon = id === 'bing' ? <LogoBing aria-hidden /> : <GlobeIcon size="1em" aria-hidden />
  return { icon, name: SEARCH_ENGINES[id].name }
}
