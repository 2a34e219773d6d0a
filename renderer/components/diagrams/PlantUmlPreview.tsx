import { memo, type SyntheticEvent, useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Input } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { toWebAddress } from '@renderer/services/webAddress'

import { drawPlantUml } from './drawPlantUml'
import { WhiteHost } from './hosts'
import { ImagePreviewLayout } from './ImagePreviewLayout'
import { renderSvgInShadowHost } from './renderSvgInShadowHost'
import type { DiagramPreviewProps } from './SvgPreview'
import { type RenderAction, useDebouncedRender } from './useDebouncedRender'

export const PlantUmlPreview = memo(function PlantUmlPreview(props: DiagramPreviewProps) {
  const [server, setServer] = usePreference('chat.code.plantuml_server')
  const [isChanging, setIsChanging] = useState(false)
  if (server && !isChanging) {
    return <Drawing {...props} server={server} onChangeServer={() => setIsChanging(true)} />
  }
  return (
    <ServerForm
      server={server}
      onSave={(next) => {
        setServer(next)
        setIsChanging(false)
      }}
    />
  )
})

interface DrawingProps extends DiagramPreviewProps {
  server: string
  onChangeServer: () => void
}

function Drawing({ children = '', enableToolbar = false, ref, server, onChangeServer }: DrawingProps) {
  const { t } = useTranslation()
  const render = useCallback<RenderAction>(
    async (source, container, signal) => {
      const drawing = await drawPlantUml(server, source)
      if (!signal.aborted) renderSvgInShadowHost(drawing, container)
    },
    [server],
  )
  const { containerRef, error, isLoading } = useDebouncedRender(children, render)
  return (
    <ImagePreviewLayout
      source="plantuml"
      loading={isLoading}
      error={error}
      enableToolbar={enableToolbar}
      ref={ref}
      imageRef={containerRef}
    >
      <WhiteHost ref={containerRef} className="plantuml-preview special-preview" />
      {error && (
        <Button variant="ghost" size="sm" className="m-2 self-start" onClick={onChangeServer}>
          {t('code_block.plantuml.change_server')}
        </Button>
      )}
    </ImagePreviewLayout>
  )
}

/** Nobody hears of a diagram before the user has said who may draw it. */
function ServerForm({ server, onSave }: { server: string; onSave: (server: string) => void }) {
  const { t } = useTranslation()
  const [typed, setTyped] = useState(server)
  const address = toWebAddress(typed)
  const save = (event: SyntheticEvent) => {
    event.preventDefault()
    onSave(address)
  }
  return (
    <form className="flex flex-col gap-2 px-4 pb-4 text-sm" onSubmit={save}>
      <label className="flex flex-col gap-2 text-muted-foreground">
        {t('code_block.plantuml.server')}
        <Input
          inputMode="url"
          spellCheck={false}
          value={typed}
          onChange={({ target }) => setTyped(target.value)}
          placeholder="http://localhost:8080"
          className="max-w-md text-foreground"
        />
      </label>
      <Button type="submit" size="sm" variant="outline" disabled={!address} className="self-start">
        {t('common.save')}
      </Button>
    </form>
  )
}
