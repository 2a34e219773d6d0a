import { CheckIcon, MinusIcon, PlusIcon, SaveIcon } from 'lucide-react'
import { useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'

import {
  askToDrop,
  Button,
  CodeEditor,
  Dialog,
  DialogContent,
  DialogTitle,
  NormalTooltip,
  type PanelSizes,
  ResizableHandle,
  ResizablePanel,
  ResizablePanelGroup,
  SegmentedControl,
  useTemporaryValue,
} from '@renderer/components/kit'
import { useMessageRenderConfig } from '@renderer/components/message-list'
import { formatPercent } from '@renderer/i18n/formats'

import { useCodeDraft } from '../code/codeDrafts'
import { CodeViewer } from '../code/CodeViewer'
import { ArtifactPreview } from './ArtifactPreview'
import { type ArtifactSession, useArtifactPopupHost } from './popupHost'

type ViewMode = 'code' | 'split' | 'preview'

/** As the user left it, until the window closes. */
let [codeSize, previewSize] = [40, 60]
function keepSizes({ code, preview }: PanelSizes): void {
  if (code !== undefined && preview !== undefined) [codeSize, previewSize] = [code, preview]
}

const ZOOM_STEP = 25

/** A page and its source, over the whole window. */
export default function HtmlArtifactsPopup({ session }: { session: ArtifactSession }) {
  const { t } = useTranslation()
  const { openPopup, closePopup } = useArtifactPopupHost()!
  const [mode, setMode] = useState<ViewMode>('split')
  const { artifactId, kind, html, title, zoom } = session
  const zoomBy = (step: number) => openPopup({ ...session, zoom: Math.min(200, Math.max(25, zoom + step)) })

  const [draft, keepDraft] = useCodeDraft(artifactId, html)
  const code = <CodePanel session={session} draft={draft ?? html} onChange={keepDraft} />
  const preview = (
    <div data-ui="ui.render-content" className="size-full overflow-hidden">
      <ArtifactPreview artifactId={artifactId} kind={kind} html={html} title={title} zoom={zoom} />
    </div>
  )
  const close = async () => {
    if (draft !== undefined && !(await askToDrop())) return
    keepDraft(undefined)
    closePopup()
  }
  return (
    <Dialog open onOpenChange={() => void close()}>
      <DialogContent
        aria-describedby={undefined}
        className="flex h-full max-w-none flex-col gap-0 overflow-hidden p-0"
      >
        <div className="flex items-center gap-3 border-b py-2 ps-4 pe-12">
          <DialogTitle className="min-w-0 flex-1 truncate text-sm">{title}</DialogTitle>
          <SegmentedControl
            size="sm"
            value={mode}
            onValueChange={setMode}
            options={[
              { value: 'code', label: t('html_artifacts.view.code') },
              { value: 'split', label: t('html_artifacts.view.split') },
              { value: 'preview', label: t('preview.label') },
            ]}
          />
          <div className="flex items-center">
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t('preview.zoom_out')}
              onClick={() => zoomBy(-ZOOM_STEP)}
            >
              <MinusIcon aria-hidden />
            </Button>
            <span className="w-11 text-center text-xs text-muted-foreground tabular-nums">
              {formatPercent(zoom / 100)}
            </span>
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label={t('preview.zoom_in')}
              onClick={() => zoomBy(ZOOM_STEP)}
            >
              <PlusIcon aria-hidden />
            </Button>
          </div>
        </div>
        <div className="min-h-0 flex-1">
          {mode === 'code' && code}
          {mode === 'preview' && preview}
          {mode === 'split' && (
            <ResizablePanelGroup onLayoutChange={keepSizes}>
              <ResizablePanel id="code" defaultSize={codeSize} minSize={25}>
                {code}
              </ResizablePanel>
              <ResizableHandle aria-label={t('common.resize_panel')} />
              <ResizablePanel id="preview" defaultSize={previewSize} minSize={25}>
                {preview}
              </ResizablePanel>
            </ResizablePanelGroup>
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}

const EDITOR_OPTIONS = { stream: true, lineNumbers: true, keymap: true }

interface CodePanelProps {
  session: ArtifactSession
  draft: string
  onChange: (draft: string) => void
}

function CodePanel({ session: { artifactId, html, onSave, editable }, draft, onChange }: CodePanelProps) {
  const { t } = useTranslation()
  const { fontSize } = useMessageRenderConfig()
  const [isSaved, setIsSaved] = useTemporaryValue(false)
  const { approvedInteractiveHtmlById: approved, approveInteractiveHtml: approve } = useArtifactPopupHost()!
  const mayRun = approved.get(artifactId) === html
  const save = useCallback(
    async (text: string) => {
      // What has been added to a page that runs was written by its user.
      if (mayRun) approve(artifactId, text)
      if (await onSave?.(text)) setIsSaved(true)
    },
    [onSave, setIsSaved, mayRun, approve, artifactId],
  )
  return (
    <div data-ui="ui.html-artifacts-popup" className="relative size-full">
      {editable && onSave ? (
        <>
          <CodeEditor
            value={draft}
            language="html"
            fontSize={fontSize - 1}
            height="100%"
            minHeight="0"
            expanded={false}
            wrapped
            className="h-full"
            options={EDITOR_OPTIONS}
            onChange={onChange}
            onSave={(text) => void save(text)}
          />
          <NormalTooltip content={t('code_block.edit.save.label')}>
            <Button
              variant="outline"
              size="icon"
              aria-label={t('code_block.edit.save.label')}
              className="absolute right-4 bottom-4"
              onClick={() => void save(draft)}
            >
              {isSaved ? <CheckIcon aria-hidden className="text-success" /> : <SaveIcon aria-hidden />}
            </Button>
          </NormalTooltip>
        </>
      ) : (
        <CodeViewer value={html} language="html" fontSize={fontSize - 1} height="100%" wrapped />
      )}
    </div>
  )
}
