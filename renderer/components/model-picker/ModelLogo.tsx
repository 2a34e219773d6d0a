import type { Model } from '@shared/data/model'
import { createElement, memo } from 'react'

import { getModelLogoRef, loadModelIconCatalog } from '@renderer/assets/logos'
import { makeSheetPicture, ModelAvatar, type SheetPlace } from '@renderer/components/kit'

const SIZE = 24

type LogoIcon = NonNullable<Awaited<ReturnType<typeof loadModelIconCatalog>>[string]>

/** Round and with a rim of their own: clipping a hundred pictures with each letter would hold up a search. */
export const LogoPicture = makeSheetPicture({
  width: SIZE,
  height: SIZE,
  loadDrawings: async () =>
    Object.fromEntries(
      Object.entries(await loadModelIconCatalog()).flatMap(([key, icon]) =>
        icon ? [[key, (theme, place) => drawRound(icon, theme, place)]] : [],
      ),
    ),
})

const drawRound = (icon: LogoIcon, variant: 'light' | 'dark', place: SheetPlace) => (
  <svg {...place} viewBox={`0 0 ${SIZE} ${SIZE}`}>
    <g style={{ clipPath: `circle(${SIZE / 2 - 1}px) view-box` }}>
      {createElement(icon, { variant, x: 1, y: 1, width: SIZE - 2, height: SIZE - 2 })}
    </g>
    <circle
      cx="50%"
      cy="50%"
      r={(SIZE - 1) / 2}
      fill="none"
      stroke={variant === 'light' ? '#40506026' : '#e0e6ec1f'}
    />
  </svg>
)

/** The avatar of a model, for long lists. */
export const ModelLogo = memo(function ModelLogo({ model }: { model: Model }) {
  return (
    <LogoPicture aria-hidden name={getModelLogoRef(model)?.key}>
      <span aria-hidden className="contents">
        <ModelAvatar model={model} size={SIZE} className="border border-border" />
      </span>
    </LogoPicture>
  )
})
