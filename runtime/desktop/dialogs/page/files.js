/** The file picker. Paths stay with the process: the page knows folders by their path and things in them by name. */

const FILES_SIZE = { width: 860, height: 560 }
const TYPING_MS = 900

globalThis.runtimeDialog.kinds.files = async function showFiles(options, texts) {
  const { element, icon, ask, finish } = globalThis.runtimeDialog
  const { mode, isMultiple, canCreateFolder, filters, places, name = '' } = options
  const fill = (text, values) => text.replaceAll(/\{(\w+)\}/g, (_whole, key) => values[key])

  let folder = { path: '', parents: [], entries: [], problem: null }
  let shown = []
  let chosen = new Set()
  let active = -1
  let anchor = 0
  let typed = { text: '', at: -TYPING_MS }
  let order = { by: 'name', descending: false }
  let showsHidden = options.showsHidden
  const visited = []

  // ---- what stands where

  const goBack = element('button', { class: 'icon', title: texts.back, onclick: back }, icon('back'))
  const goUp = element('button', { class: 'icon', title: texts.up, onclick: up }, icon('up'))
  const crumbs = element('nav', { class: 'crumbs' })
  const address = element('input', {
    class: 'field',
    hidden: true,
    spellcheck: 'false',
    'aria-label': texts.path,
  })
  const hiddenFiles = element(
    'button',
    { class: 'icon', title: texts.hiddenFiles, 'aria-pressed': String(showsHidden), onclick: toggleHidden },
    icon('hidden'),
  )
  const newFolder = canCreateFolder
    ? element('button', { class: 'icon', title: texts.newFolder, onclick: createFolder }, icon('newFolder'))
    : null
  const sorts = Object.fromEntries(
    ['name', 'size', 'modified'].map((by) => [
      by,
      element('button', { class: by, onclick: () => sortBy(by) }),
    ]),
  )
  const list = element('div', {
    class: 'list',
    role: 'listbox',
    tabindex: '0',
    'aria-multiselectable': String(isMultiple),
    'aria-label': texts.files,
    onkeydown: onListKey,
  })
  const fileName = element('input', { class: 'field', spellcheck: 'false', value: name, id: 'name' })
  const filter = element(
    'select',
    { 'aria-label': texts.filter, hidden: filters.length < 2, onchange: draw },
    ...filters.map(({ name: label }, index) => element('option', { value: index }, label)),
  )
  const complaint = element('span', { class: 'complaint', role: 'alert' })
  const acceptButton = element(
    'button',
    { class: 'button primary', onclick: () => accept() },
    options.acceptLabel,
  )
  const placeButtons = places.map((place) =>
    element('button', { onclick: () => go(place.path) }, icon(place.icon), element('span', {}, place.name)),
  )
  const firstDisk = places.findIndex((place) => place.icon === 'disk')
  const side = element('nav', { class: 'places', 'aria-label': texts.places }, ...placeButtons)
  if (firstDisk > 0) placeButtons[firstDisk].before(element('hr'))

  document.body.replaceChildren(
    element(
      'main',
      { class: 'files' },
      side,
      element('div', { class: 'bar' }, goBack, goUp, crumbs, address, newFolder, hiddenFiles),
      element(
        'div',
        { class: 'listing' },
        element('div', { class: 'columns' }, ...Object.values(sorts)),
        list,
      ),
      element(
        'div',
        { class: 'foot' },
        mode === 'save' ? element('label', { for: 'name' }, texts.name, fileName) : null,
        element(
          'div',
          { class: 'buttons' },
          filter,
          complaint,
          element('button', { class: 'button', onclick: cancel }, texts.cancel),
          acceptButton,
        ),
      ),
    ),
  )

  // ---- moving about

  async function go(path, { selects = '', remembers = true } = {}) {
    const next = await ask('list', path)
    selects ||= next.selects
    if (remembers && folder.path && folder.path !== next.path) visited.push(folder.path)
    folder = next
    chosen = new Set(selects ? [selects] : [])
    complaint.textContent = ''
    typed = { text: '', at: -TYPING_MS }
    draw()
    list.scrollTop = 0
    moveTo(shown.findIndex((entry) => entry.name === selects))
  }

  const leave = (path) => go(path, { selects: folder.parents.at(-1)?.name })

  function back() {
    const last = visited.pop()
    if (last) void go(last, { remembers: false })
  }

  function up() {
    const parent = folder.parents.at(-2)
    if (parent) void leave(parent.path)
  }

  function toggleHidden() {
    showsHidden = !showsHidden
    hiddenFiles.setAttribute('aria-pressed', String(showsHidden))
    draw()
  }

  function sortBy(by) {
    order = { by, descending: order.by === by && !order.descending }
    draw()
  }

  // ---- drawing

  const units = ['byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte']
  function sizeText(size) {
    const step = Math.min(units.length - 1, Math.floor(Math.log(Math.max(1, size)) / Math.log(1000)))
    const format = {
      style: 'unit',
      unit: units[step],
      unitDisplay: step ? 'short' : 'long',
      maximumFractionDigits: step > 1 ? 1 : 0,
    }
    return new Intl.NumberFormat(undefined, format).format(size / 1000 ** step)
  }
  const dates = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium' })
  const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

  function fitsFilter({ name: file, isFolder }) {
    const { extensions = ['*'] } = filters[filter.value || 0] ?? {}
    const lower = file.toLowerCase()
    return isFolder || extensions.some((end) => end === '*' || lower.endsWith(`.${end.toLowerCase()}`))
  }

  function compare(a, b) {
    if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1
    const byName = names.compare(a.name, b.name)
    const difference = order.by === 'name' ? byName : a[order.by] - b[order.by] || byName
    return order.descending ? -difference : difference
  }

  const canChoose = (entry) => mode !== 'folder' || entry.isFolder

  function draw() {
    shown = folder.entries
      .filter((entry) => (showsHidden || !entry.name.startsWith('.')) && fitsFilter(entry))
      .toSorted(compare)
    chosen = new Set([...chosen].filter((file) => shown.some((entry) => entry.name === file)))
    active = Math.min(active, shown.length - 1)
    for (const [by, button] of Object.entries(sorts)) {
      const arrow = order.by === by ? [icon(order.descending ? 'descending' : 'ascending')] : []
      button.replaceChildren(texts[by], ...arrow)
    }
    crumbs.replaceChildren(
      ...folder.parents.flatMap(({ name: label, path }, index) => {
        const crumb = element('button', { onclick: () => go(path) }, label)
        return index ? [icon('next'), crumb] : [crumb]
      }),
    )
    crumbs.scrollLeft = crumbs.scrollWidth
    goBack.disabled = !visited.length
    goUp.disabled = folder.parents.length < 2
    placeButtons.forEach((button, i) =>
      button.setAttribute('aria-current', String(places[i].path === folder.path)),
    )
    if (newFolder) newFolder.disabled = Boolean(folder.problem)
    const rows = shown.map((entry, index) => {
      const kind = `row ${entry.isFolder ? 'folder' : 'file'}${canChoose(entry) ? '' : ' off'}`
      return element(
        'div',
        { class: kind, role: 'option', id: `row${index}` },
        element(
          'div',
          { class: 'name' },
          icon(entry.isFolder ? 'folder' : 'file'),
          element('span', {}, entry.name),
        ),
        element('span', { class: 'fact size' }, entry.isFolder ? '' : sizeText(entry.size)),
        element('span', { class: 'fact' }, dates.format(entry.modified)),
      )
    })
    const note = folder.problem ?? (rows.length ? null : texts.emptyFolder)
    list.replaceChildren(...(note ? [element('p', { class: 'note' }, note)] : rows))
    mark()
  }

  function mark() {
    shown.forEach((entry, index) => {
      const row = list.children[index]
      row.setAttribute('aria-selected', String(chosen.has(entry.name)))
      row.classList.toggle('active', index === active)
    })
    if (active >= 0) list.setAttribute('aria-activedescendant', `row${active}`)
    const isReady =
      mode === 'save' ? fileName.value.trim() : mode === 'folder' ? !folder.problem : chosen.size
    acceptButton.disabled = !isReady
  }

  // ---- choosing

  function moveTo(index, { extends: extending = false, toggles = false } = {}) {
    active = Math.max(-1, Math.min(index, shown.length - 1))
    const entry = shown[active]
    if (!entry) return mark()
    if (extending && isMultiple) {
      const [from, to] = [Math.min(anchor, active), Math.max(anchor, active)]
      chosen = new Set(shown.slice(from, to + 1).flatMap((other) => (canChoose(other) ? [other.name] : [])))
    } else {
      anchor = active
      if (!toggles || !isMultiple) chosen = new Set(canChoose(entry) ? [entry.name] : [])
      else if (!chosen.delete(entry.name) && canChoose(entry)) chosen.add(entry.name)
    }
    if (mode === 'save' && !entry.isFolder && document.activeElement === list) fileName.value = entry.name
    mark()
    list.children[active].scrollIntoView({ block: 'nearest' })
  }

  /** Enter and double click: a folder opens, a file is the answer. */
  function activate() {
    const entry = shown[active]
    if (entry?.isFolder && chosen.has(entry.name) && chosen.size === 1)
      void go(`${folder.path}/${entry.name}`)
    else void accept()
  }

  async function accept() {
    if (acceptButton.disabled) return
    if (mode === 'save') return save()
    const picked = shown.filter((entry) => chosen.has(entry.name))
    const onlyFolder = picked.length === 1 && picked[0].isFolder
    if (mode === 'file' && onlyFolder) return go(`${folder.path}/${picked[0].name}`)
    const wanted = picked.filter((entry) => entry.isFolder === (mode === 'folder'))
    finish({ folder: folder.path, names: wanted.map((entry) => entry.name) })
  }

  async function save() {
    const extensions = filters[filter.value || 0]?.extensions ?? []
    const target = await ask('target', folder.path, fileName.value.trim(), extensions)
    if (target.kind === 'folder') {
      await go(target.path)
      fileName.value = ''
      mark()
    } else if (target.kind === 'invalid') {
      complaint.textContent = target.problem
      fileName.focus()
    } else if (target.kind === 'new' || (await confirmReplace(target.name))) {
      finish({ path: target.path })
    }
  }

  function cancel() {
    finish(null)
  }

  // ---- questions

  /** Resolves with the form's text, or null when the question is dismissed. */
  function inquire(heading, detail, acceptLabel, initial) {
    const field =
      initial === undefined ? null : element('input', { class: 'field', spellcheck: 'false', value: initial })
    const no = element(
      'button',
      { class: 'button', type: 'button', onclick: () => box.close() },
      texts.cancel,
    )
    const yes = element('button', { class: 'button primary', value: 'yes' }, acceptLabel)
    const box = element(
      'dialog',
      { 'aria-labelledby': 'question' },
      element(
        'form',
        { method: 'dialog' },
        element('h2', { id: 'question' }, heading),
        detail ? element('p', {}, detail) : null,
        field,
        element('div', { class: 'buttons' }, no, yes),
      ),
    )
    document.body.append(box)
    box.showModal()
    field?.select()
    if (!field) no.focus()
    return new Promise((resolve) => {
      box.addEventListener('close', () => {
        box.remove()
        resolve(box.returnValue === 'yes' ? (field?.value ?? '') : null)
      })
    })
  }

  async function confirmReplace(existing) {
    const answer = await inquire(
      fill(texts.replaceQuestion, { name: existing }),
      texts.replaceDetail,
      texts.replace,
    )
    if (answer === null) fileName.focus()
    return answer !== null
  }

  async function createFolder() {
    const label = (await inquire(texts.newFolder, null, texts.create, texts.newFolder))?.trim()
    if (label) {
      try {
        await go(await ask('createFolder', folder.path, label))
      } catch (error) {
        complaint.textContent = error.message
      }
    }
    list.focus()
  }

  // ---- keyboard and mouse

  list.addEventListener('mousedown', (event) => {
    const row = event.target.closest('.row')
    if (!row) return
    list.focus()
    moveTo([...list.children].indexOf(row), {
      extends: event.shiftKey,
      toggles: event.ctrlKey || event.metaKey,
    })
  })
  list.addEventListener('dblclick', (event) => event.target.closest('.row') && activate())

  function onListKey(event) {
    const control = event.ctrlKey || event.metaKey
    const page = Math.max(1, Math.floor(list.clientHeight / 32) - 1)
    const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, Home: -Infinity, End: Infinity }
    const step = steps[event.key]
    if (event.altKey) return
    if (step) moveTo(Math.max(0, active + step), { extends: event.shiftKey })
    else if (event.key === 'Enter') activate()
    else if (event.key === 'Backspace') up()
    else if (event.key === ' ' && !isTyping(event)) moveTo(active, { toggles: true })
    else if (control && event.key === 'a' && isMultiple) {
      chosen = new Set(shown.filter(canChoose).map((entry) => entry.name))
      mark()
    } else if (event.key.length === 1 && !control) type(event)
    else return
    event.preventDefault()
  }

  const isTyping = (event) => event.timeStamp - typed.at < TYPING_MS

  /** Typing the beginning of a name finds it; a path begins with one of three characters. */
  function type(event) {
    if (!isTyping(event) && '/~\\'.includes(event.key)) return enterPath(event.key)
    const text = (isTyping(event) ? typed.text : '') + event.key.toLocaleLowerCase()
    typed = { text, at: event.timeStamp }
    const found = shown.findIndex((entry) => entry.name.toLocaleLowerCase().startsWith(typed.text))
    if (found >= 0) moveTo(found)
  }

  function enterPath(initial) {
    address.hidden = false
    crumbs.hidden = true
    address.value = initial
    address.focus()
  }

  function leavePath() {
    address.hidden = true
    crumbs.hidden = false
  }

  address.addEventListener('blur', leavePath)
  address.addEventListener('keydown', async (event) => {
    if (event.key === 'Escape') event.stopPropagation()
    else if (event.key !== 'Enter') return
    event.preventDefault()
    if (event.key === 'Enter') await go(address.value)
    list.focus()
  })

  fileName.addEventListener('input', mark)
  fileName.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') void accept()
    else if (event.key === 'ArrowDown') list.focus()
    else return
    event.preventDefault()
  })

  addEventListener('keydown', (event) => {
    const control = event.ctrlKey || event.metaKey
    if (document.querySelector('dialog')) return
    if (event.key === 'Escape') cancel()
    else if (event.altKey && event.key === 'ArrowLeft') back()
    else if (event.altKey && event.key === 'ArrowUp') up()
    else if (control && event.key === 'l') enterPath(folder.path)
    else if (control && event.key === 'h') toggleHidden()
    else if (control && event.shiftKey && event.key === 'N' && newFolder) void createFolder()
    else return
    event.preventDefault()
  })

  await go(options.folder, { selects: mode === 'save' ? '' : name })
  if (mode === 'save') {
    fileName.focus()
    const end = name.lastIndexOf('.')
    fileName.setSelectionRange(0, end > 0 ? end : name.length)
  } else list.focus()
  return FILES_SIZE
}
