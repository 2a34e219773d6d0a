import type { PageRuntime } from '@shared/ipc/bridge'

import { createApi } from './api'
import type { PageTransport } from './channels'
import { createPageRuntime, earlyPageOf } from './pageRuntime'

/** Runs in every page of ours before the page's own scripts; see `WindowApi` for what it leaves there. */
declare const pageTransport: PageTransport

const { platform, environment } = pageTransport
const { NODE_ENV, ZS_DIAGNOSTICS } = environment
const earlyPage = earlyPageOf(location.pathname)

window.runtime = createPageRuntime(
  pageTransport,
  { platform: platform as PageRuntime['process']['platform'], env: { NODE_ENV, ZS_DIAGNOSTICS } },
  earlyPage,
)
if (!earlyPage) window.api = createApi(pageTransport)
