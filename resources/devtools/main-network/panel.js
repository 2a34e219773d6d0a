const [rows, details, state, clear] = ['rows', 'details', 'state', 'clear'].map((id) => document.getElementById(id))
const events = new Map()
let chosen
let socket

function connect() {
  socket = new WebSocket('ws://127.0.0.1:9399')
  socket.onopen = () => (state.textContent = '')
  socket.onclose = () => {
    state.textContent = 'Waiting for Vorelith …'
    setTimeout(connect, 1000)
  }
  socket.onmessage = ({ data }) => {
    const message = JSON.parse(data)
    if (message.type === 'event') return show(message.event)
    events.clear()
    rows.replaceChildren()
    details.textContent = ''
    for (const event of message.events ?? []) show(event)
  }
}

function show(event) {
  let row = events.get(event.id)
  if (!row) {
    row = rows.insertRow()
    row.onclick = () => choose(event.id)
    events.set(event.id, row)
  }
  row.event = event
  row.className = event.state
  const time = event.duration === undefined ? '…' : `${Math.round(event.duration)} ms`
  const cells = [event.method, event.status ?? event.error ?? '', event.url, event.source, time]
  row.replaceChildren(
    ...cells.map((text) => Object.assign(document.createElement('td'), { textContent: text, title: text })),
  )
  if (chosen === event.id) choose(event.id)
}

function choose(id) {
  events.get(chosen)?.classList.remove('chosen')
  chosen = id
  events.get(id).classList.add('chosen')
  details.textContent = JSON.stringify(events.get(id).event, null, 2)
}

clear.onclick = () => socket.send(JSON.stringify({ type: 'clear' }))
connect()
