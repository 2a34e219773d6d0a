import style from './dialog.css?raw'
import script from './dialog.js?raw'
import fileListScript from './fileList.js?raw'
import filesScript from './files.js?raw'

/** The dialogs' page in one piece. It may load nothing and talk to nobody. */
export const dialogPage = `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'">
<style>${style}</style>
</head>
<body>
<script>${script}\n${fileListScript}\n${filesScript}</script>
</body>
</html>`
