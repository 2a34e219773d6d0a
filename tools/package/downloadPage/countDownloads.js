// Tells how often each package is wanted, once for a double click. It never holds up a download.
document.addEventListener('click', (event) => {
  const link = event.target instanceof Element && event.target.closest('a.button[href]')
  const name = /Vorelith-([0-9][^-]*)-(arm64|x64|x64-setup|android-arm64)\.(dmg|exe|apk)/
  const match = link && name.exec(link.getAttribute('href'))
  if (!match) return
  const [, version, arch, ending] = match
  const project = ending === 'apk' ? 'chat-app' : 'chat-desktop'
  const platform = { apk: 'android-arm64', exe: 'windows-x64', dmg: `mac-${arch}` }[ending]
  if (wasToldJustNow(`dl-beacon:${project}|${platform}|${version}`)) return
  const told = { project, event_type: 'download', platform, version, channel: 'download_page' }
  const body = new Blob([JSON.stringify(told)], { type: 'text/plain;charset=UTF-8' })
  const { events } = document.documentElement.dataset
  try {
    if (navigator.sendBeacon) navigator.sendBeacon(events, body)
    else fetch(events, { method: 'POST', body, keepalive: true, mode: 'no-cors' }).catch(() => {})
  } catch {
    // The download is all that matters.
  }
})

function wasToldJustNow(key) {
  try {
    const stored = sessionStorage.getItem(key)
    if (stored !== null && Date.now() - Number(stored) < 10_000) return true
    sessionStorage.setItem(key, String(Date.now()))
  } catch {
    // Without a memory every click counts.
  }
  return false
}
