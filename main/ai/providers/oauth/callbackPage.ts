/** What the browser shows when it comes back from a service's sign-in page. */
export function drawCallbackPage(isSignedIn: boolean): string {
  const heading = isSignedIn ? 'Signed in successfully' : 'Sign-in failed'
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<title>${heading}</title>
<style>body { font: 16px system-ui; display: grid; place-content: center; min-height: 90vh; text-align: center }</style>
<h1>${heading}</h1>
<p>You can close this window and return to Vorelith.</p>
</html>`
}
