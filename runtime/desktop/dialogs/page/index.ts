import style from './dialog.css?raw'
import script from './dialog.js?raw'
import fileListScript from './fileList.js?raw'
import filesScript from './files.js?raw'

/** The dialogs' page in one piece. It may load nothing and talk to nobody. `icon` is that of its window. */
export const describeDialogPage = (icon: string): string => `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; img-src data:">
<style>${style}</style>
</head>
<body>
<script>${script}\n${fileListScript}\n${filesScript}\n${addIcon(icon)}</script>
</body>
</html>`

/** The browser overlooks one that was there from the start, or that comes before the page has wholly loaded. */
const addIcon = (address: string): string =>
  `addEventListener('load', () => setTimeout(() => {
    const icon = Object.assign(document.createElement('link'), { rel: 'icon', href: ${JSON.stringify(address)} })
    document.head.append(icon)
  }))`
