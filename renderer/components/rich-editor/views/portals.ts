import { type Editor, Extension, type NodeViewRenderer } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { ComponentType } from 'react'

export interface NodeViewProps {
  node: Node
  editor: Editor
  getPos: () => number | undefined
  /** The element that holds it. */
  element: HTMLElement
}

interface Portal extends NodeViewProps {
  key: number
  Component: ComponentType<NodeViewProps>
}

/** The parts of the text that components draw, each into an element of its own. */
class Portals {
  list: readonly Portal[] = []
  #count = 0
  readonly #listeners = new Set<() => void>()

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  add(portal: Omit<Portal, 'key'>): number {
    const key = this.#count++
    this.#set([...this.list, { ...portal, key }])
    return key
  }

  update(key: number, node: Node): void {
    this.#set(this.list.map((portal) => (portal.key === key ? { ...portal, node } : portal)))
  }

  remove(key: number): void {
    this.#set(this.list.filter((portal) => portal.key !== key))
  }

  #set(list: readonly Portal[]): void {
    this.list = list
    // The framework draws just now; the page must not draw in between.
    queueMicrotask(() => this.#listeners.forEach((listener) => listener()))
  }
}

declare module '@tiptap/core' {
  interface Storage {
    portals: { store: Portals }
  }
}

export const PortalStore = Extension.create({ name: 'portals', addStorage: () => ({ store: new Portals() }) })

/** A node that a component draws. */
export const drawWith =
  (
    Component: ComponentType<NodeViewProps>,
    tag: 'div' | 'span',
    className: string,
  ): (() => NodeViewRenderer) =>
  () =>
  ({ node, editor, getPos }) => {
    const portals = editor.storage.portals.store
    const element = document.createElement(tag)
    element.className = className
    const key = portals.add({ node, editor, getPos, element, Component })
    return {
      dom: element,
      update: (next) => {
        if (next.type !== node.type) return false
        portals.update(key, next)
        return true
      },
      destroy: () => portals.remove(key),
      // What it shows to press or to fill in has its events for itself.
      stopEvent: ({ target }) =>
        target instanceof Element && target.closest('input, textarea, button') !== null,
      ignoreMutation: () => true,
    }
  }
