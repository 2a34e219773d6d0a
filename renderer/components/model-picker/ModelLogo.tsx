import type { Model } from '@shared/data/model'
import { createElement, memo } from 'react'

import { getModelLogoRef, loadModelIconCatalog } from '@renderer/assets/logos'
import { makeSheetPicture, ModelAvatar, type SheetPlace } from '@renderer/components/kit'

const SIZE = 24

export const LogoPicture = makeSheetPicture({
  width: SIZE,
  height: SIZE,
  loadDrawings: async () =>
    Object.fromEntries(
      Object.entries(await loadModelIconCatalog()).flatMap(([key, icon]) =>
        icon ? [[key, (variant, place) => createElement(icon, { variant, ...insideOfBorder(place) })]] : [],
      ),
    ),
})

/** Borders take whole pixels of the screen. */
function insideOfBorder({ x, y }: SheetPlace) {
  const border = Math.max(Math.floor(devicePixelRatio), 1) / devicePixelRatio
  const size = SIZE - 2 * border
  return { x: x + border, y: y + border, width: size, height: size }
}

/** The avatar of a model, for long lists. */
export const ModelLogo = memo(function ModelLogo({ model }: { model: Model }) {
  return (
    <LogoPicture
      aria-hidden
      name={getModelLogoRef(model)?.key}
      className="rounded-full border border-border bg-background bg-clip-padding"
    >
      <span aria-hidden className="contents">
        <ModelAvatar model={model} size={SIZE} className="border border-border" />
      </span>
    </LogoPicture>
  )
})
