/** The part of the DevTools protocol that the runtime speaks: command to its input and answer. */
export interface Commands {
  'Accessibility.getFullAXTree': [undefined, { nodes: AXNode[] }]
  'Browser.close': [undefined, object]
  'Browser.getVersion': [undefined, object]
  'Browser.getWindowForTarget': [{ targetId: string }, { windowId: number; bounds: WindowBounds }]
  'Browser.setContentsSize': [{ windowId: number; width?: number; height?: number }, object]
  /** "default" leaves everything as it is. */
  'Browser.setDownloadBehavior': [{ behavior: 'default'; eventsEnabled: boolean }, object]
  'Browser.setPermission': [
    { origin: string; permission: { name: string }; setting: 'granted' | 'denied' | 'prompt' },
    object,
  ]
  'Browser.setWindowBounds': [{ windowId: number; bounds: Partial<WindowBounds> }, object]
  'DOM.describeNode': [{ backendNodeId: number }, { node: { attributes?: string[] } }]
  'DOM.getFileInfo': [{ objectId: string }, { path: string }]
  'DOM.setFileInputFiles': [{ files: string[] } & ({ objectId: string } | { backendNodeId: number }), object]
  'Debugger.enable': [{ maxScriptsCacheSize?: number }, object]
  'Debugger.pause': [undefined, object]
  'Debugger.resume': [undefined, object]
  'Emulation.setDefaultBackgroundColorOverride': [
    { color?: { r: number; g: number; b: number; a: number } },
    object,
  ]
  'Emulation.setEmulatedMedia': [{ features: { name: string; value: string }[] }, object]
  'Extensions.loadUnpacked': [{ path: string }, { id: string }]
  'Extensions.uninstall': [{ id: string }, object]
  'Fetch.continueRequest': [{ requestId: string; url?: string }, object]
  'Fetch.continueWithAuth': [
    {
      requestId: string
      authChallengeResponse: {
        response: 'Default' | 'ProvideCredentials'
        username?: string
        password?: string
      }
    },
    object,
  ]
  'Fetch.enable': [
    {
      handleAuthRequests?: boolean
      patterns: { urlPattern?: string; resourceType?: string; requestStage?: 'Request' | 'Response' }[]
    },
    object,
  ]
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' }, object]
  'Fetch.fulfillRequest': [
    { requestId: string; responseCode: number; responseHeaders: HttpHeader[]; body?: string },
    object,
  ]
  'Fetch.getResponseBody': [{ requestId: string }, { body: string; base64Encoded: boolean }]
  'Input.dispatchKeyEvent': [{ type: 'rawKeyDown'; commands: readonly string[] }, object]
  'IO.close': [{ handle: string }, object]
  'IO.read': [{ handle: string }, { data: string; base64Encoded?: boolean; eof: boolean }]
  'Page.addScriptToEvaluateOnNewDocument': [
    { source: string; worldName?: string; runImmediately?: boolean },
    { identifier: string },
  ]
  'Page.bringToFront': [undefined, object]
  'Page.captureScreenshot': [
    { format?: 'png' | 'jpeg'; quality?: number; captureBeyondViewport?: boolean },
    { data: string },
  ]
  'Page.createIsolatedWorld': [{ frameId: string; worldName: string }, { executionContextId: number }]
  'Page.close': [undefined, object]
  'Page.enable': [undefined, object]
  'Network.deleteCookies': [
    { name: string; domain: string; path: string; partitionKey?: PartitionKey },
    object,
  ]
  'Network.enable': [{ maxTotalBufferSize?: number; maxResourceBufferSize?: number }, object]
  'Network.getCookies': [{ urls: string[] }, { cookies: Cookie[] }]
  'Network.setBypassServiceWorker': [{ bypass: boolean }, object]
  'Network.clearBrowserCache': [undefined, object]
  'Network.clearBrowserCookies': [undefined, object]
  'Page.getLayoutMetrics': [undefined, { cssVisualViewport: { zoom: number } }]
  'Page.handleJavaScriptDialog': [{ accept: boolean }, object]
  'Page.navigate': [{ url: string }, { frameId: string; loaderId?: string; errorText?: string }]
  'Page.setInterceptFileChooserDialog': [{ enabled: boolean }, object]
  'Page.printToPDF': [
    {
      printBackground: boolean
      preferCSSPageSize: boolean
      paperWidth: number
      paperHeight: number
      transferMode: 'ReturnAsStream'
    },
    { stream: string },
  ]
  'Page.reload': [undefined, object]
  'Page.setLifecycleEventsEnabled': [{ enabled: boolean }, object]
  'Runtime.addBinding': [{ name: string; executionContextName?: string }, object]
  'Runtime.enable': [undefined, object]
  'Runtime.evaluate': [
    {
      expression: string
      contextId?: number
      awaitPromise?: boolean
      returnByValue?: boolean
      userGesture?: boolean
    },
    { result: RemoteValue; exceptionDetails?: ExceptionDetails },
  ]
  'Runtime.runIfWaitingForDebugger': [undefined, object]
  'Storage.setCookies': [{ cookies: CookieToSet[] }, object]
  'Target.attachToTarget': [{ targetId: string; flatten: true }, { sessionId: string }]
  'Target.closeTarget': [{ targetId: string }, object]
  'Target.createBrowserContext': [{ disposeOnDetach: boolean }, { browserContextId: string }]
  'Target.createTarget': [
    {
      url: string
      newWindow?: boolean
      background?: boolean
      browserContextId?: string
      left?: number
      top?: number
      width?: number
      height?: number
    },
    { targetId: string },
  ]
  'Target.getTargets': [{ filter: TargetFilter }, { targetInfos: TargetInfo[] }]
  'Target.openDevTools': [{ targetId: string }, { targetId: string }]
  'Target.setAutoAttach': [
    { autoAttach: boolean; waitForDebuggerOnStart: boolean; flatten: true; filter?: TargetFilter },
    object,
  ]
  'Target.setDiscoverTargets': [{ discover: boolean; filter?: TargetFilter }, object]
}

export interface Events {
  'Browser.downloadProgress': {
    state: 'inProgress' | 'completed' | 'canceled'
    /** Only of a completed one, where the system tells. */
    filePath?: string
  }
  'Debugger.paused': { callFrames: CallFrame[] }
  'Fetch.authRequired': { requestId: string; authChallenge: { source?: 'Server' | 'Proxy'; origin: string } }
  'Fetch.requestPaused': {
    requestId: string
    frameId: string
    request: { url: string; urlFragment?: string }
    resourceType: string
    redirectedRequestId?: string
    /** Only once the host has answered. */
    responseStatusCode?: number
    responseHeaders?: HttpHeader[]
    /** Only when no answer came. */
    responseErrorReason?: string
  }
  'Network.responseReceivedExtraInfo': { blockedCookies: BlockedCookie[] }
  'Page.domContentEventFired': object
  'Page.fileChooserOpened': { mode: 'selectSingle' | 'selectMultiple'; backendNodeId?: number }
  'Page.frameAttached': { frameId: string }
  'Page.frameDetached': { frameId: string }
  'Page.frameNavigated': {
    frame: { id: string; parentId?: string; url: string; urlFragment?: string; unreachableUrl?: string }
  }
  'Page.frameRequestedNavigation': { frameId: string; url: string }
  'Page.frameStartedLoading': { frameId: string }
  'Page.frameStoppedLoading': { frameId: string }
  'Page.frameStartedNavigating': { frameId: string; url: string; navigationType: string }
  'Page.javascriptDialogClosed': object
  'Page.javascriptDialogOpening': { type: 'alert' | 'beforeunload' | 'confirm' | 'prompt' }
  'Page.lifecycleEvent': { frameId: string; loaderId: string; name: string }
  'Page.loadEventFired': object
  'Page.navigatedWithinDocument': { frameId: string; url: string }
  'Page.windowOpen': { url: string; windowFeatures: string[]; userGesture: boolean }
  'Runtime.bindingCalled': { name: string; payload: string }
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo }
  'Target.detachedFromTarget': { sessionId: string; targetId?: string }
  'Target.targetInfoChanged': { targetInfo: TargetInfo }
  'Target.targetCrashed': { targetId: string; status: string; errorCode: number }
}

export interface HttpHeader {
  name: string
  value: string
}

export interface Cookie {
  name: string
  value: string
  /** Begins with a dot when it is for the hosts below as well. */
  domain: string
  path: string
  expires: number
  session: boolean
  httpOnly: boolean
  sourceScheme: 'Unset' | 'NonSecure' | 'Secure'
  sourcePort: number
  partitionKey?: PartitionKey
}

interface PartitionKey {
  topLevelSite: string
  hasCrossSiteAncestor: boolean
}

interface CookieToSet extends Pick<Cookie, 'name' | 'value' | 'path' | 'httpOnly' | 'partitionKey'> {
  url: string
  domain?: string
  expires?: number
  secure: boolean
  sameSite: 'None'
}

export interface BlockedCookie {
  blockedReasons: string[]
  /** Absent when nothing can be made of it. */
  cookie?: Cookie
}

export interface WindowBounds {
  left: number
  top: number
  width: number
  height: number
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen'
}

export interface TargetInfo {
  targetId: string
  type: string
  url: string
  title: string
  openerId?: string
  openerFrameId?: string
}

export interface CallFrame {
  functionName: string
  url: string
  location: { lineNumber: number; columnNumber?: number }
}

type TargetFilter = { type?: string; exclude?: boolean }[]

interface AXNode {
  nodeId: string
  parentId?: string
  ignored: boolean
  role?: { value: string }
  name?: { value: string }
  value?: { value: unknown }
  backendDOMNodeId?: number
}

interface RemoteValue {
  value?: unknown
  objectId?: string
}

export interface ExceptionDetails {
  text: string
  exception?: { description?: string; value?: unknown }
}
