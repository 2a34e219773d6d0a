/** The file picker. Paths stay with the process: the page knows folders by their path and things in them by name. */

const FILES_SIZE = { width: 860, height: 560 }

globalThis.runtimeDialog.kinds.files = async function showFiles(options, texts) {
  const { element, icon, ask, finish, createFileList } = globalThis.runtimeDialog
  const { mode, isMultiple, canCreateFolder, filters, places, name = '' } = options

  let folder = { path: '', parents: [], entries: [], problem: null }
  let order = { by: 'name', descending: false }
  let showsHidden = options.showsHidden
  const visited = []

  // ---- what stands where

  const button = (look, title, onclick) => element('button', { class: 'icon', title, onclick }, icon(look))
  const goBack = button('back', texts.back, back)
  const goUp = button('up', texts.up, up)
  const newFolder = canCreateFolder ? button('newFolder', texts.newFolder, createFolder) : null
  const hiddenFiles = button('hidden', texts.hiddenFiles, toggleHidden)
  hiddenFiles.setAttribute('aria-pressed', String(showsHidden))

  const crumbs = element('nav', { class: 'crumbs' })
  const input = (attributes) => element('input', { class: 'field', spellcheck: 'false', ...attributes })
  const address = input({ hidden: true, 'aria-label': texts.path })
  const fileName = input({ value: name, id: 'name' })

  const sorts = ['name', 'size', 'modified'].map((by) => ({
    by,
    button: element('button', { class: by, onclick: () => sortBy(by) }),
  }))
  const list = createFileList({
    isMultiple,
    canChoose: (entry) => mode !== 'folder' || entry.isFolder,
    onChange(entry) {
      if (mode === 'save' && entry && !entry.isFolder && list.hasFocus()) fileName.value = entry.name
      update()
    },
    onActivate: activate,
    onUp: up,
    onPath: enterPath,
  })

  const filter = element(
    'select',
    { 'aria-label': texts.filter, hidden: filters.length < 2, onchange: () => draw() },
    ...filters.map(({ name: label }, index) => element('option', { value: index }, label)),
  )
  const complaint = element('span', { class: 'complaint', role: 'alert' })
  const acceptButton = element('button', { class: 'button primary', onclick: accept }, options.acceptLabel)
  const cancelButton = element('button', { class: 'button', onclick: cancel }, texts.cancel)

  const placeButtons = places.map((place) =>
    element('button', { onclick: () => visit(place) }, icon(place.icon), element('span', {}, place.name)),
  )
  const side = element('nav', { class: 'places', 'aria-label': texts.places }, ...placeButtons)
  const firstDisk = places.findIndex((place) => place.icon === 'disk')
  if (firstDisk > 0) placeButtons[firstDisk].before(element('hr'))

  // Screen readers would take the arrow keys to read the page with them.
  document.body.setAttribute('role', 'application')
  document.body.replaceChildren(
    element(
      'main',
      { class: 'files' },
      side,
      element('div', { class: 'bar' }, goBack, goUp, crumbs, address, newFolder, hiddenFiles),
      element(
        'div',
        { class: 'listing' },
        element('div', { class: 'columns' }, ...sorts.map((sort) => sort.button)),
        list.element,
      ),
      element(
        'div',
        { class: 'foot' },
        mode === 'save' ? element('label', { for: 'name' }, texts.name, fileName) : null,
        element('div', { class: 'buttons' }, filter, complaint, cancelButton, acceptButton),
      ),
    ),
  )

  // ---- moving about

  async function go(path, { selects, remembers = true } = {}) {
    const next = await ask('list', path)
    if (remembers && folder.path && folder.path !== next.path) visited.push(folder.path)
    folder = next
    complaint.textContent = ''
    draw([selects ?? next.selects])
  }

  /** The keyboard moves on in the folder, not among the places. */
  async function visit(place) {
    await go(place.path)
    list.focus()
  }

  function back() {
    const last = visited.pop()
    if (last) void go(last, { remembers: false })
  }

  function up() {
    const parent = folder.parents.at(-2)
    if (parent) void go(parent.path, { selects: folder.parents.at(-1).name })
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

  const names = new Intl.Collator(document.documentElement.lang, { numeric: true, sensitivity: 'base' })

  function compare(a, b) {
    if (a.isFolder !== b.isFolder) return a.isFolder ? -1 : 1
    const byName = names.compare(a.name, b.name)
    const difference = order.by === 'name' ? byName : a[order.by] - b[order.by] || byName
    return order.descending ? -difference : difference
  }

  function fitsFilter({ name: file, isFolder }) {
    const { extensions } = filters[filter.value]
    const lower = file.toLowerCase()
    return isFolder || extensions.some((end) => end === '*' || lower.endsWith(`.${end.toLowerCase()}`))
  }

  function draw(chosen = list.chosen().map((entry) => entry.name)) {
    const shown = folder.entries
      .filter((entry) => (showsHidden || !entry.name.startsWith('.')) && fitsFilter(entry))
      .toSorted(compare)
    // Whoever can't see hears where the keyboard is now.
    list.element.ariaLabel = folder.parents.at(-1).name
    list.show(shown, chosen, folder.problem ?? (shown.length ? null : texts.emptyFolder))
    for (const { by, button: head } of sorts) {
      const arrow = order.by === by ? [icon(order.descending ? 'descending' : 'ascending')] : []
      head.replaceChildren(texts[by], ...arrow)
    }
    crumbs.replaceChildren(
      ...folder.parents.flatMap(({ name: label, path }, index) => {
        const crumb = element('button', { onclick: () => visit({ path }) }, label)
        return index ? [icon('next'), crumb] : [crumb]
      }),
    )
    crumbs.scrollLeft = crumbs.scrollWidth
    placeButtons.forEach((place, index) =>
      place.setAttribute('aria-current', String(places[index].path === folder.path)),
    )
    update()
  }

  function update() {
    goBack.disabled = !visited.length
    goUp.disabled = folder.parents.length < 2
    if (newFolder) newFolder.disabled = Boolean(folder.problem)
    const isReady = {
      save: () => fileName.value.trim(),
      folder: () => !folder.problem,
      file: () => list.chosen().length,
    }
    acceptButton.disabled = !isReady[mode]()
  }

  // ---- the answer

  /** Enter and double click: a folder opens, a file is the answer. */
  function activate() {
    const [first, ...others] = list.chosen()
    if (first?.isFolder && !others.length) void go(`${folder.path}/${first.name}`)
    else void accept()
  }

  async function accept() {
    if (acceptButton.disabled) return
    if (mode === 'save') return save()
    const chosen = list.chosen()
    const wanted = chosen.filter((entry) => entry.isFolder === (mode === 'folder'))
    if (wanted.length || mode === 'folder') {
      finish({ folder: folder.path, names: wanted.map((entry) => entry.name) })
    } else if (chosen.length === 1) {
      await go(`${folder.path}/${chosen[0].name}`)
    }
  }

  async function save() {
    const { extensions } = filters[filter.value]
    const target = await ask('target', folder.path, fileName.value.trim(), extensions)
    if (target.kind === 'folder') {
      fileName.value = ''
      await go(target.path)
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
    const field = initial === undefined ? null : input({ value: initial })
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
    if (field) field.select()
    else no.focus()
    return new Promise((resolve) => {
      box.addEventListener('close', () => {
        box.remove()
        resolve(box.returnValue === 'yes' ? (field?.value ?? '') : null)
      })
    })
  }

  async function confirmReplace(existing) {
    const question = texts.replaceQuestion.replaceAll('{{name}}', () => existing)
    const answer = await inquire(question, texts.replaceDetail, texts.replace)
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

  // ---- keyboard

  function enterPath(initial) {
    address.hidden = false
    crumbs.hidden = true
    address.value = initial
    address.focus()
  }

  address.addEventListener('blur', () => {
    address.hidden = true
    crumbs.hidden = false
  })
  address.addEventListener('keydown', async (event) => {
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    if (event.key === 'Enter') await go(address.value)
    list.focus()
  })

  fileName.addEventListener('input', update)
  fileName.addEventListener('keydown', (event) => {
    if (event.key === 'Enter') void accept()
    else if (event.key === 'ArrowDown') list.focus()
    else return
    event.preventDefault()
  })

  addEventListener('keydown', (event) => {
    if (document.querySelector('dialog')) return
    if (event.key === 'Escape') cancel()
    else if (isReload(event)) void go(folder.path)
    else if (event.altKey && event.key === 'ArrowLeft') back()
    else if (event.altKey && event.key === 'ArrowUp') up()
    else if (isCommand(event, 'l')) {
      enterPath(folder.path)
      address.select()
    } else if (isCommand(event, 'h')) toggleHidden()
    else if (isCommand(event, 'n') && event.shiftKey && newFolder) void createFolder()
    else return
    event.preventDefault()
  })

  await go(options.folder, { selects: mode === 'save' ? undefined : name })
  if (mode === 'save') {
    fileName.focus()
    // "Offer no. 12" and "Version 2.1" have no ending.
    const end = name.search(/\.(?=\w*[a-z])\w+$/i)
    fileName.setSelectionRange(0, end > 0 ? end : name.length)
  } else list.focus()
  return FILES_SIZE
}
