import '@xyflow/react/dist/base.css'

import { extractPreview } from '@shared/data/message'
import type { UniqueModelId } from '@shared/data/model'
import {
  type Edge,
  Handle,
  type Node,
  type NodeProps,
  Position,
  ReactFlow,
  ReactFlowProvider,
  useReactFlow,
  useViewportStore,
} from '@xyflow/react'
import { CopyPlusIcon, GitBranchPlusIcon, Trash2Icon } from 'lucide-react'
import { createContext, type KeyboardEvent, use, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandContextMenu } from '@renderer/command'
import {
  actionsToCommandMenuExtraItems,
  createAction,
  normalizeAvailability,
} from '@renderer/components/action-menus'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { cn, DotsLoader } from '@renderer/components/kit'
import { previewMarkdown } from '@renderer/components/message/markdown/source/markdownToPlainText'
import { useTopicBranchActions } from '@renderer/conversation/actions/useTopicBranchActions'
import { useQuery } from '@renderer/hooks/dataApi'
import { useModelById } from '@renderer/hooks/models'
import { useTopicMutations } from '@renderer/hooks/topics'
import { useLatest } from '@renderer/hooks/useLatest'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessage } from '@renderer/services/errors'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { tellFailure } from '@renderer/services/tellFailure'
import { useRightPanelState } from '@renderer/shell/conversation-shell'

import { buildFlowGraph, CARD, findNeighbour, type FlowGraph, type FlowNode } from './flowGraph'
import { useLiveNodes } from './useLiveNodes'

interface TopicBranchPanelProps {
  topicId: string
  /** Shows the message in the conversation. */
  onShowMessage: (messageId: string) => void
  onOpenTopic: (topicId: string) => void
}

/** All branches of a topic as a map. */
export function TopicBranchPanel(props: TopicBranchPanelProps) {
  const {
    data: tree,
    error,
    refetch,
  } = useQuery('/topics/:topicId/tree', {
    params: { topicId: props.topicId },
    fetchOptions: { keepPreviousData: false },
  })
  const live = useLiveNodes(props.topicId)
  const graph = useMemo(() => tree && buildFlowGraph(tree, live), [tree, live])
  if (error && !graph) return <ReadFailure error={error} onRetry={refetch} />
  if (!graph) return null
  if (!graph.nodes.length) return <NoBranches />
  return (
    <ReactFlowProvider>
      <BranchMap {...props} graph={graph} />
    </ReactFlowProvider>
  )
}

function NoBranches() {
  const { t } = useTranslation()
  return <p className="px-4 py-2 text-sm text-muted-foreground">{t('chat.message.flow.empty')}</p>
}

type FlowCard = Node<{ message: FlowNode }, 'message'>

const nodeTypes = { message: MessageCard }
const MOTION = { duration: 200 }
/** Around a map that covers the conversation; the composer stays at its lower end. */
const WHOLE = { x: '24px', top: '24px', bottom: '150px' } as const

interface CardActions {
  open: (message: FlowNode) => Promise<void>
  step: (message: FlowNode, key: string) => boolean
  getMenu: (message: FlowNode) => ReturnType<typeof actionsToCommandMenuExtraItems>
}
const CardActionsContext = createContext<CardActions | null>(null)

function BranchMap({
  graph,
  topicId,
  onShowMessage,
  onOpenTopic,
}: TopicBranchPanelProps & { graph: FlowGraph }) {
  const { t } = useTranslation()
  const { presentationMaximized: isMaximized } = useRightPanelState()
  const { setCenter, getZoom, fitView } = useReactFlow()
  const width = useViewportStore((state) => state.width)
  const box = useRef<HTMLDivElement>(null)
  const nodes = useMemo(() => graph.nodes.map(toCard), [graph])
  const edges = useMemo(() => graph.nodes.flatMap((node) => toEdge(node, graph)), [graph])

  const lookAt = ({ x, y }: FlowNode, { duration } = MOTION) => {
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
    void setCenter(x + CARD.width / 2, y + CARD.height / 2, {
      zoom: getZoom(),
      duration: isCalm ? 0 : duration,
    })
  }
  const latest = useLatest({ graph, lookAt })
  const { activeNodeId } = graph
  // The view follows the conversation, and keeps it in the middle of any width.
  const seenWidth = useRef(0)
  useEffect(() => {
    const { graph: current, lookAt: look } = latest.current
    const active = current.byId.get(activeNodeId ?? '') ?? current.nodes[0]
    const isSameWidth = width === seenWidth.current
    seenWidth.current = width
    // There is room for all of it.
    if (isMaximized && width && !isSameWidth) void fitView({ maxZoom: 1, padding: WHOLE })
    else if (active && width) look(active, isSameWidth ? MOTION : { duration: 0 })
  }, [activeNodeId, width, isMaximized, fitView, latest])

  const menu = useBranchMenu(topicId, onOpenTopic)
  const handlers = useLatest({ menu, onShowMessage })
  const actions = useMemo<CardActions>(
    () => ({
      async open({ id, isOnActivePath, isAwaitingInput }) {
        if (!isOnActivePath) await handlers.current.menu.goTo(id)
        // The place to write is all that there is to see of it.
        if (isAwaitingInput) void EventEmitter.emit(EVENT_NAMES.FOCUS_CHAT_COMPOSER, { topicId })
        else handlers.current.onShowMessage(id)
      },
      step({ id }, key) {
        const next = findNeighbour(latest.current.graph, id, key)
        if (!next) return false
        latest.current.lookAt(next, { duration: 0 })
        // Only cards in sight are drawn.
        const focus = () =>
          box.current?.querySelector<HTMLElement>(`[data-flow-message="${next.id}"]`)?.focus()
        requestAnimationFrame(() => requestAnimationFrame(focus))
        return true
      },
      getMenu: (message) => handlers.current.menu.getItems(message),
    }),
    [topicId, handlers, latest],
  )
  return (
    <div ref={box} role="group" aria-label={t('chat.message.flow.title')} className="relative size-full">
      <CardActionsContext value={actions}>
        <ReactFlow<FlowCard>
          nodes={nodes}
          edges={edges}
          nodeTypes={nodeTypes}
          nodesDraggable={false}
          nodesConnectable={false}
          nodesFocusable={false}
          edgesFocusable={false}
          elementsSelectable={false}
          onlyRenderVisibleElements
          panOnScroll
          zoomOnDoubleClick={false}
          minZoom={0.1}
          maxZoom={1.5}
          attributionPosition="bottom-left"
          className={mapLook}
        />
      </CardActionsContext>
      {isMaximized && <Legend />}
    </div>
  )
}

/** The library brings colours of its own. */
const mapLook = cn(
  '[--xy-attribution-background-color:var(--background)] [--xy-background-color:transparent]',
  String.raw`[&_.react-flow\_\_attribution]:px-2 [&_.react-flow\_\_attribution_a]:text-muted-foreground`,
)

const toCard = (message: FlowNode): FlowCard => ({
  id: message.id,
  type: 'message',
  position: { x: message.x, y: message.y },
  data: { message },
  // Cards that can't be dragged would let the pointer through.
  style: { pointerEvents: 'all' },
  ...CARD,
})

function toEdge(node: FlowNode, { byId }: FlowGraph): Edge[] {
  if (!byId.has(node.parentId)) return []
  const { isOnActivePath } = node
  return [
    {
      id: `edge:${node.parentId}:${node.id}`,
      source: node.parentId,
      target: node.id,
      type: 'smoothstep',
      // For the eye alone: it would be read out in English, with ids.
      domAttributes: { 'aria-hidden': true },
      // Above the others where they meet.
      zIndex: isOnActivePath ? 1 : 0,
      style: isOnActivePath
        ? { stroke: 'var(--success)', strokeWidth: 1.5 }
        : { stroke: 'var(--control)', strokeWidth: 1.5, strokeDasharray: '4 4' },
    },
  ]
}

/** Lines end at the very edge of a card. */
const anchorLook = 'invisible size-px! min-h-0! min-w-0!'

function MessageCard({ data: { message } }: NodeProps<FlowCard>) {
  const { t } = useTranslation()
  const { open, step, getMenu } = use(CardActionsContext)!
  const { model } = useModelById(message.modelId as UniqueModelId | null)
  const { role, preview, status, isActive, isOnActivePath, isAwaitingInput, isContextBoundary } = message
  const author = role === 'user' ? t('common.you') : (model?.name ?? t('export.assistant'))
  const state = isAwaitingInput
    ? t('chat.message.flow.status.awaiting_input')
    : status === 'pending'
      ? t('common.loading')
      : status === 'error'
        ? t('common.error')
        : status === 'paused'
          ? t('message.chat.completion.paused')
          : undefined
  const failure = useFailureOf(message)
  const text = isContextBoundary
    ? t('chat.message.flow.context_boundary')
    : (failure ?? previewMarkdown(preview))
  const onKeyDown = (event: KeyboardEvent) => {
    if (step(message, event.key)) event.preventDefault()
  }
  return (
    <CommandContextMenu location="webcontents.context" getExtraItems={() => getMenu(message)}>
      <button
        type="button"
        data-flow-message={message.id}
        data-ui="chat.topic-message-flow-card"
        aria-current={isActive || undefined}
        aria-label={[author, state, text].filter(Boolean).join(', ')}
        className={cn(
          'nopan flex size-full flex-col gap-1 rounded-xl border bg-card px-3 py-2.5 text-left hover:border-input',
          !isOnActivePath && 'text-muted-foreground',
          isActive && 'border-success hover:border-success',
        )}
        onClick={() => void open(message)}
        onKeyDown={onKeyDown}
      >
        <Handle type="target" position={Position.Top} className={anchorLook} />
        <span className="flex w-full items-center gap-2 text-xs text-muted-foreground">
          <span className="min-w-0 flex-1 truncate">{author}</span>
          {status === 'pending' && !isAwaitingInput ? (
            <DotsLoader size={3} />
          ) : (
            <span className={cn(status === 'error' && 'text-destructive')}>{state}</span>
          )}
        </span>
        <span className="line-clamp-3 text-sm wrap-anywhere">{text}</span>
        <Handle type="source" position={Position.Bottom} className={anchorLook} />
      </button>
    </CommandContextMenu>
  )
}

/** Why an answer has failed that says nothing else, in the words of the conversation. */
function useFailureOf({ id, status }: FlowNode): string | undefined {
  const { data } = useQuery('/messages/:id', { params: { id }, enabled: status === 'error' })
  const [failure] = data?.data.parts.filter((part) => part.type === 'data-error') ?? []
  const hasText = data && extractPreview(data.data.parts.filter((part) => part !== failure)) !== ''
  return failure && !hasText ? formatErrorMessage(failure.data) : undefined
}

/** What a card offers besides being shown. A failure is told to the user. */
function useBranchMenu(topicId: string, onOpenTopic: (topicId: string) => void) {
  const { t } = useTranslation()
  const { reserveBranch, deleteReservedBranch, setActiveBranch } = useTopicBranchActions(topicId)
  const { refreshTopics } = useTopicMutations()
  const tell = (error: unknown) => tellFailure(error, 'chat.message.actions.failed')
  const copy = async (nodeId: string) => {
    const { id } = await dataApiService.post('/topics/:topicId/duplicate', {
      params: { topicId },
      body: { nodeId },
    })
    await refreshTopics()
    onOpenTopic(id)
  }
  return {
    goTo: (id: string) => setActiveBranch(id).catch(tell),
    getItems({ id, role, isAwaitingInput }: FlowNode) {
      const isAnswer = role === 'assistant'
      const work: Record<string, () => Promise<unknown>> = {
        'topic-flow.start-branch': () => reserveBranch(id),
        'topic-flow.copy-topic': () => copy(id),
        'topic-flow.delete-awaiting-input': () => deleteReservedBranch(id),
      }
      const actions = [
        createAction({
          id: 'topic-flow.start-branch',
          label: t('chat.message.new.branch.label'),
          icon: <GitBranchPlusIcon aria-hidden />,
          group: 'branch',
          availability: normalizeAvailability(isAnswer),
        }),
        createAction({
          id: 'topic-flow.copy-topic',
          label: t('chat.message.flow.copy_topic.label'),
          icon: <CopyPlusIcon aria-hidden />,
          group: 'copy',
        }),
        createAction({
          id: 'topic-flow.delete-awaiting-input',
          label: t('common.delete'),
          icon: <Trash2Icon aria-hidden />,
          group: 'delete',
          danger: true,
          availability: normalizeAvailability(isAwaitingInput ?? false),
        }),
      ]
      return actionsToCommandMenuExtraItems(actions, (action) => void work[action.id]!().catch(tell))
    },
  }
}

function Legend() {
  const { t } = useTranslation()
  const line = 'w-5 border-t-[1.5px]'
  return (
    <ul
      data-ui="chat.topic-message-flow-legend"
      className="pointer-events-none absolute top-2 right-4 flex gap-4 text-xs text-muted-foreground"
    >
      {[
        { label: t('common.current'), look: 'border-success' },
        { label: t('chat.message.flow.other_branches'), look: 'border-control border-dashed' },
      ].map(({ label, look }) => (
        <li key={label} className="flex items-center gap-2">
          <span aria-hidden className={cn(line, look)} />
          {label}
        </li>
      ))}
    </ul>
  )
}
