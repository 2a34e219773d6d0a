/**
 * The list of the file picker: which entries it shows, which are chosen, and how keys and mouse move about in it.
 * Only the rows in sight exist, so that a folder of many thousand files is no slower than a small one.
 */

const ROW_HEIGHT = 32
const ROWS_BEYOND = 5
const TYPING_MS = 900

globalThis.runtimeDialog.createFileList = function createFileList(options) {
  const { isMultiple, canChoose, onChange, onActivate, onUp, onPath } = options
  const { element, icon } = globalThis.runtimeDialog
  const language = document.documentElement.lang

  let entries = []
  let chosen = new Set()
  let active = -1
  let anchor = 0
  let typed = { text: '', at: -TYPING_MS }
  const rows = new Map()

  const space = element('div', { class: 'space' })
  const list = element(
    'div',
    {
      class: 'list',
      role: 'listbox',
      tabindex: '0',
      'aria-multiselectable': String(isMultiple),
      onscroll: paint,
      onkeydown: onKey,
      onmousedown: onPress,
      ondblclick: (event) => rowAt(event) && onActivate(),
    },
    space,
  )
  new ResizeObserver(paint).observe(list)

  // ---- drawing

  const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte']
  function sizeText(size) {
    const step = Math.min(units.length - 1, Math.floor(Math.log(Math.max(1, size)) / Math.log(1000)))
    const unitDisplay = step ? 'short' : 'long'
    const maximumFractionDigits = step > 1 ? 1 : 0
    const format = { style: 'unit', unit: units[step], unitDisplay, maximumFractionDigits }
    return new Intl.NumberFormat(language, format).format(size / 1000 ** step)
  }
  const dates = new Intl.DateTimeFormat(language, { dateStyle: 'medium' })

  function createRow(index) {
    const { name, isFolder, size, modified } = entries[index]
    return element(
      'div',
      {
        class: `row ${isFolder ? 'folder' : 'file'}${canChoose(entries[index]) ? '' : ' off'}`,
        style: `top: ${index * ROW_HEIGHT}px`,
        role: 'option',
        id: `row${index}`,
        'aria-posinset': index + 1,
        'aria-setsize': entries.length,
      },
      element('div', { class: 'name' }, icon(isFolder ? 'folder' : 'file'), element('span', {}, name)),
      element('span', { class: 'fact size' }, isFolder ? '' : sizeText(size)),
      element('span', { class: 'fact' }, dates.format(modified)),
    )
  }

  function paint() {
    const first = Math.max(0, Math.floor(list.scrollTop / ROW_HEIGHT) - ROWS_BEYOND)
    const end = Math.ceil((list.scrollTop + list.clientHeight) / ROW_HEIGHT) + ROWS_BEYOND
    for (const [index, row] of rows) {
      if (index >= first && index < end) continue
      row.remove()
      rows.delete(index)
    }
    for (let index = first; index < Math.min(end, entries.length); index++) {
      const row = rows.get(index) ?? createRow(index)
      if (!rows.has(index)) space.append(row)
      rows.set(index, row)
      row.setAttribute('aria-selected', String(chosen.has(entries[index].name)))
      row.classList.toggle('active', index === active)
    }
    if (active >= 0) list.setAttribute('aria-activedescendant', `row${active}`)
    else list.removeAttribute('aria-activedescendant')
  }

  // ---- choosing

  function moveTo(index, { extending = false, toggling = false } = {}) {
    active = Math.max(0, Math.min(index, entries.length - 1))
    const entry = entries[active]
    if (!entry) return
    if (extending && isMultiple) {
      const range = entries.slice(Math.min(anchor, active), Math.max(anchor, active) + 1)
      chosen = new Set(range.filter(canChoose).map(({ name }) => name))
    } else {
      anchor = active
      if (!toggling || !isMultiple) chosen = new Set(canChoose(entry) ? [entry.name] : [])
      else if (!chosen.delete(entry.name) && canChoose(entry)) chosen.add(entry.name)
    }
    const top = active * ROW_HEIGHT
    const lowest = top + ROW_HEIGHT + 2 * space.offsetTop - list.clientHeight
    list.scrollTop = Math.max(lowest, Math.min(list.scrollTop, top))
    paint()
    onChange(entry)
  }

  const rowAt = (event) => event.target.closest('.row')

  function onPress(event) {
    const row = rowAt(event)
    if (!row) return
    list.focus()
    const index = Number(row.id.slice('row'.length))
    moveTo(index, { extending: event.shiftKey, toggling: event.ctrlKey || event.metaKey })
  }

  function onKey(event) {
    const control = event.ctrlKey || event.metaKey
    const page = Math.max(1, Math.floor(list.clientHeight / ROW_HEIGHT) - 1)
    const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, Home: -Infinity, End: Infinity }
    const step = steps[event.key]
    if (event.altKey) return
    if (step) moveTo(active + step, { extending: event.shiftKey })
    else if (event.key === 'Enter') onActivate()
    else if (event.key === 'Backspace') onUp()
    else if (event.key === ' ' && !isTyping(event)) moveTo(active, { toggling: true })
    else if (isCommand(event, 'a') && isMultiple) chooseAll()
    else if (event.key.length === 1 && !control) type(event)
    else return
    event.preventDefault()
  }

  function chooseAll() {
    chosen = new Set(entries.filter(canChoose).map(({ name }) => name))
    paint()
    onChange(null)
  }

  const isTyping = (event) => event.timeStamp - typed.at < TYPING_MS

  /** Typing the beginning of a name finds it; a path begins with one of three characters. */
  function type(event) {
    if (!isTyping(event) && '/~\\'.includes(event.key)) return onPath(event.key)
    const text = (isTyping(event) ? typed.text : '') + event.key.toLowerCase()
    typed = { text, at: event.timeStamp }
    const found = entries.findIndex(({ name }) => name.toLowerCase().startsWith(text))
    if (found >= 0) moveTo(found)
  }

  return {
    element: list,
    focus: () => list.focus(),
    hasFocus: () => document.activeElement === list,
    chosen: () => entries.filter(({ name }) => chosen.has(name)),

    /** Shows other entries; the named ones are chosen. A note stands where there is nothing to show. */
    show(next, names, note) {
      entries = next
      chosen = new Set(entries.filter(({ name }) => names.includes(name)).map(({ name }) => name))
      typed = { text: '', at: -TYPING_MS }
      rows.clear()
      space.replaceChildren(...(note ? [element('p', { class: 'note' }, note)] : []))
      space.style.height = note ? '' : `${entries.length * ROW_HEIGHT}px`
      list.scrollTop = 0
      active = entries.findIndex(({ name }) => chosen.has(name))
      if (chosen.size === 1) moveTo(active)
      else paint()
    },
  }
}
