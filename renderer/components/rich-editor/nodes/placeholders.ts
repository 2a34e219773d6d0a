import { Node } from '@tiptap/core'

/** Asks for a formula, and is not saved. */
export const MathPlaceholder = Node.create({
  name: 'mathPlaceholder',
  group: 'block',
  atom: true,
  draggable: true,
  addAttributes: () => ({
    mathType: {
      default: 'block',
      parseHTML: (element) => element.dataset.mathType ?? 'block',
      renderHTML: ({ mathType }) => ({ 'data-math-type': mathType }),
    },
  }),
  parseHTML: () => [{ tag: 'div[data-type="math-placeholder"]' }],
  renderHTML: ({ HTMLAttributes }) => ['div', { ...HTMLAttributes, 'data-type': 'math-placeholder' }],
  renderMarkdown: () => '',
})

/** Asks for a picture, and is not saved. */
export const ImagePlaceholder = Node.create({
  name: 'imagePlaceholder',
  group: 'block',
  atom: true,
  draggable: true,
  parseHTML: () => [{ tag: 'div[data-type="image-placeholder"]' }],
  renderHTML: () => ['div', { 'data-type': 'image-placeholder' }],
  renderMarkdown: () => '',
})
