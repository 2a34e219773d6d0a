/**
 * Tells what a page shows, in reading order: texts, headings, links with their addresses, and what can be filled in or
 * pressed. ROOT_ELEMENT is replaced by the element to begin with.
 */
export const SNAPSHOT_SCRIPT = `(() => {
  const lines = []
  const clean = (text) => (text ?? '').replace(/\\s+/g, ' ').trim()
  const nameOf = (element) => clean(
    element.getAttribute('aria-label') || element.labels?.[0]?.innerText || element.innerText ||
      element.getAttribute('alt') || element.getAttribute('placeholder') || element.getAttribute('title') || element.name)
  const isSeen = (element) => element.checkVisibility({ visibilityProperty: true })
  const describe = (element) => {
    const name = nameOf(element)
    switch (element.localName) {
      case 'h1': case 'h2': case 'h3': case 'h4': case 'h5': case 'h6':
        return '#'.repeat(Number(element.localName[1])) + ' ' + name
      case 'a': return element.href && name && '[link] ' + name + ' -> ' + element.href
      case 'button': case 'summary': return '[button] ' + name
      case 'img': return name && '[image] ' + name
      case 'select': return '[choice] ' + name + ' = ' + clean(element.selectedOptions[0]?.text)
      case 'textarea': return '[field] ' + name + ' = ' + element.value
      case 'input':
        if (element.type === 'hidden') return ''
        if (/^(submit|button|reset)$/.test(element.type)) return '[button] ' + (element.value || name)
        if (/^(checkbox|radio)$/.test(element.type)) return '[' + element.type + '] ' + name + (element.checked ? ' (on)' : ' (off)')
        return '[field] ' + name + (element.type === 'password' ? '' : ' = ' + element.value)
    }
  }
  const walk = (node) => {
    if (node.nodeType === Node.TEXT_NODE) {
      const text = clean(node.data)
      if (text) lines.push(text)
      return
    }
    if (node.nodeType !== Node.ELEMENT_NODE || /^(script|style|noscript|template)$/.test(node.localName)) return
    if (!isSeen(node)) return
    const line = describe(node)
    if (line !== undefined) {
      if (line) lines.push(line)
      return
    }
    for (const child of (node.shadowRoot ?? node).childNodes) walk(child)
  }
  walk(ROOT_ELEMENT)
  return lines.join('\\n')
})()`
