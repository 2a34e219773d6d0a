/**
 * What both kinds of dialog share: drawing, and the talk with the process that opened this page. The page holds
 * no rights of its own: the process asks `next()` for what the page wants and hands the reply to `answer()`.
 */

const ICONS = {
  info: '<circle cx="12" cy="12" r="9"/><path d="M12 11v5M12 7.6v.1"/>',
  question:
    '<circle cx="12" cy="12" r="9"/><path d="M9.4 9.3a2.7 2.7 0 0 1 5.2.8c0 1.8-2.6 2.2-2.6 3.7M12 16.8v.1"/>',
  warning: '<path d="M12 3.8 21 19.5H3Z"/><path d="M12 10v4M12 16.8v.1"/>',
  error: '<circle cx="12" cy="12" r="9"/><path d="m9 9 6 6m0-6-6 6"/>',
  home: '<path d="m3.5 10.5 8.5-7 8.5 7V20h-6v-6h-5v6h-6Z"/>',
  desktop: '<rect x="3" y="4" width="18" height="12" rx="2"/><path d="M8.5 20h7M12 16v4"/>',
  documents: '<path d="M6 3h8l4.5 4.5V21H6Z"/><path d="M14 3v5h4.5M9 13h6.5M9 16.5h6.5"/>',
  pictures:
    '<rect x="3" y="4.5" width="18" height="15" rx="2"/><circle cx="8.5" cy="9.5" r="1.6"/><path d="m4 18 5.5-5 3.5 3 3-2.5 5 4"/>',
  downloads: '<path d="M12 4v11m-4.5-4.5L12 15l4.5-4.5M4.5 19.5h15"/>',
  disk: '<rect x="3" y="6" width="18" height="12" rx="2.5"/><path d="M3 13.5h18M16.5 15.9v.1"/>',
  folder: '<path d="M3 7a2 2 0 0 1 2-2h4l2 2.5h8a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z"/>',
  file: '<path d="M6 3h8l4.5 4.5V21H6Z"/><path d="M14 3v5h4.5"/>',
  back: '<path d="M19 12H5m6-6-6 6 6 6"/>',
  up: '<path d="M12 19V5m-6 6 6-6 6 6"/>',
  newFolder:
    '<path d="M3 7a2 2 0 0 1 2-2h4l2 2.5h8a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z"/><path d="M12 10.5v5M9.5 13h5"/>',
  hidden:
    '<path d="M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12Z"/><circle cx="12" cy="12" r="2.8"/>',
  next: '<path d="m9.5 6 6 6-6 6"/>',
  ascending: '<path d="m7 14.5 5-5 5 5"/>',
  descending: '<path d="m7 9.5 5 5 5-5"/>',
}

const SVG = 'http://www.w3.org/2000/svg'

function icon(name) {
  const picture = document.createElementNS(SVG, 'svg')
  picture.setAttribute('viewBox', '0 0 24 24')
  picture.setAttribute('aria-hidden', 'true')
  picture.innerHTML = ICONS[name]
  return picture
}

/** Children that are texts stay texts, whatever they contain. */
function element(tag, attributes = {}, ...children) {
  const made = document.createElement(tag)
  for (const [name, value] of Object.entries(attributes)) {
    if (name.startsWith('on')) made.addEventListener(name.slice(2), value)
    else if (value === true) made.setAttribute(name, '')
    else if (value !== undefined && value !== false) made.setAttribute(name, value)
  }
  made.append(...children.filter((child) => child !== null))
  return made
}

// Enter and Escape end the word that an input method is writing, not the dialog.
addEventListener('keydown', (event) => event.isComposing && event.stopImmediatePropagation(), true)

// The browser would load the page anew or go to a dropped file, and nothing would be left of the dialog.
addEventListener('keydown', (event) => isReload(event) && event.preventDefault(), true)
addEventListener('contextmenu', (event) => {
  if (!event.target.closest('input') && getSelection().isCollapsed) event.preventDefault()
})
for (const type of ['dragover', 'drop']) {
  addEventListener(type, (event) => event.dataTransfer.types.includes('Files') && event.preventDefault())
}

function isReload(event) {
  return event.key === 'F5' || isCommand(event, 'r')
}

/** Keyboards of other scripts have the letters where the Latin ones have them. */
function isCommand({ key, code, ctrlKey, metaKey }, letter) {
  const isMeant =
    key.length === 1 && key > '~' ? code === `Key${letter.toUpperCase()}` : key.toLowerCase() === letter
  return (ctrlKey || metaKey) && isMeant
}

// ---- the talk with the process

const wishes = []
const answers = new Map()
let wake = () => {}

function tell(wish) {
  wishes.push(wish)
  wake()
}

let lastId = 0

/** Asks the process for something; fails with its message. */
function ask(kind, ...args) {
  return new Promise((resolve, reject) => {
    answers.set(++lastId, { resolve, reject })
    tell({ kind, id: lastId, args })
  })
}

function finish(result) {
  tell({ kind: 'done', result })
}

globalThis.runtimeDialog = {
  element,
  icon,
  ask,
  finish,
  /** Draws the content of one kind of dialog and tells its size. */
  kinds: { message: showMessage },

  async next() {
    while (!wishes.length) await new Promise((resolve) => (wake = resolve))
    return wishes.shift()
  },

  answer(id, error, value) {
    const { resolve, reject } = answers.get(id)
    answers.delete(id)
    if (error) reject(new Error(error))
    else resolve(value)
  },

  /** Draws the dialog and tells how much room it needs. */
  async show({ kind, title, language, theme, zoom, options, texts }) {
    document.title = title
    document.documentElement.lang = language
    document.documentElement.dataset.theme = theme
    const { width, height } = await this.kinds[kind](options, texts)
    document.documentElement.style.zoom = zoom
    return { width: Math.ceil(width * zoom), height: Math.ceil(height * zoom) }
  },

  /** What the window's own frame takes away; known once the window has the given size. */
  async frame({ width, height }) {
    // A busy browser sizes the page after its window: for a moment the page is larger than what holds it.
    const isSized = () =>
      outerWidth === width && outerHeight === height && innerWidth <= width && innerHeight <= height
    for (let attempt = 0; attempt < 25 && !isSized(); attempt++) {
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    return { width: Math.max(0, outerWidth - innerWidth), height: Math.max(0, outerHeight - innerHeight) }
  },
}

// ---- message box

/** The wide one is for much text or many buttons. */
const MESSAGE_WIDTHS = [420, 520]
const MUCH_TEXT = 120

function showMessage({ type, message, detail, buttons, defaultId, cancelId, endsWithDefault }) {
  const choices = buttons.map((label, id) =>
    element(
      'button',
      { class: id === defaultId ? 'button primary' : 'button', onclick: () => finish(id) },
      label,
    ),
  )
  const rank = (id) => (id === defaultId ? buttons.length : id === cancelId ? -1 : buttons.length - 1 - id)
  const inOrder = choices.map((_choice, id) => id).toSorted((a, b) => rank(a) - rank(b))
  const ordered = endsWithDefault ? inOrder.map((id) => choices[id]) : choices
  const row = element('div', { class: 'buttons' }, ...ordered)
  const box = element(
    'main',
    { class: 'message', role: 'alertdialog', 'aria-labelledby': 'message', 'aria-describedby': 'detail' },
    element(
      'div',
      { class: 'body' },
      ICONS[type] ? element('div', { class: `sign ${type}` }, icon(type)) : null,
      element(
        'div',
        { class: 'text' },
        element('h1', { id: 'message' }, message),
        detail ? element('div', { class: 'detail', id: 'detail' }, detail) : null,
      ),
    ),
    row,
  )
  document.body.replaceChildren(box)
  const fits = (width) => {
    Object.assign(box.style, { width: `${width}px`, maxHeight: 'none', alignSelf: 'start' })
    return row.scrollWidth <= row.clientWidth && box.querySelector('.text').clientHeight <= MUCH_TEXT
  }
  const width = MESSAGE_WIDTHS.find(fits) ?? MESSAGE_WIDTHS.at(-1)
  // Labels that don't fit side by side go below each other, the default on top.
  if (row.scrollWidth > row.clientWidth) {
    row.classList.add('stacked')
    row.replaceChildren(...(endsWithDefault ? ordered.toReversed() : choices))
  }
  const height = Math.ceil(box.getBoundingClientRect().height)
  box.removeAttribute('style')
  choices[defaultId]?.focus()

  addEventListener('keydown', (event) => {
    const order = [...row.children]
    const step = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key]
    if (event.key === 'Escape') finish(cancelId)
    else if (event.key === 'Enter' && !row.contains(document.activeElement)) finish(defaultId)
    else if (step) order.at((order.indexOf(document.activeElement) + step) % order.length)?.focus()
    else return
    event.preventDefault()
  })
  return { width, height }
}
