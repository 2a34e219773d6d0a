import type { Model } from '@shared/data/model'
import { createElement, memo } from 'react'

import { getModelLogoRef, loadModelIconCatalog } from '@renderer/assets/logos'
import { makeSheetPicture, ModelAvatar } from '@renderer/components/kit'

const SIZE = 24

export const LogoPicture = makeSheetPicture({
  width: SIZE,
  height: SIZE,
  loadDrawings: async () =>
    Object.fromEntries(
      Object.entries(await loadModelIconCatalog()).flatMap(([key, icon]) =>
        icon ? [[key, (variant, place) => createElement(icon, { variant, ...place })]] : [],
      ),
    ),
})

/** The avatar of a model, for long lists. */
export const ModelLogo = memo(function ModelLogo({ model }: { model: Model }) {
  return (
    <LogoPicture
      name={getModelLogoRef(model)?.key}
      className="rounded-full border border-border bg-background bg-clip-padding"
    >
      <ModelAvatar model={model} size={SIZE} className="border border-border" />
    </LogoPicture>
  )
})
