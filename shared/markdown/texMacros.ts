/** Functions of other languages, and those for which documents load packages. */
const FUNCTIONS =
  'sen arcsen senh tgh arcsinh arcosh arctanh sinc Tr tr sgn sign rank rg diag span lcm mcd mmc mcm pgcd ppcm ' +
  'Var Cov Corr Ker im grad rot curl erf Log Ln ord card vol Hom Aut End Gal'

const SIGNS = {
  Q: '\\mathbb{Q}',
  C: '\\mathbb{C}',
  E: '\\mathbb{E}',
  mathds: '\\mathbf{#1}',
  mathbbm: '\\mathbf{#1}',
  mbox: '\\text{#1}',
  textsc: '\\text{#1}',
  textdegree: '^\\circ',
  textcelsius: '^\\circ\\text{C}',
  euro: '\\text{€}',
  texteuro: '\\text{€}',
  permil: '\\text{‰}',
  textperthousand: '\\text{‰}',
  parallelogram: '\\text{▱}',
  abs: '\\left|#1\\right|',
  norm: '\\left\\|#1\\right\\|',
  dd: '\\mathrm{d}#1',
  nicefrac: '{}^{#1}\\!/_{#2}',
  sfrac: '{}^{#1}\\!/_{#2}',
  cancelto: '{\\cancel{#2}}^{#1}',
  overparen: '\\overset{\\frown}{#1}',
  wideparen: '\\overset{\\frown}{#1}',
  overarc: '\\overset{\\frown}{#1}',
  hdots: '\\ldots',
  qed: '\\square',
  toprule: '\\hline',
  midrule: '\\hline',
  bottomrule: '\\hline',
  hfill: '\\quad',
  require: '\\@secondoftwo{#1}{}',
  // A formula may define itself what is known here.
  newcommand: '\\providecommand{#1}{}\\renewcommand{#1}',
  // Names of equations, which LaTeX itself doesn't print either, and what leads to them.
  label: '\\@secondoftwo{#1}{}',
  ref: '\\text{#1}',
  eqref: '(\\text{#1})',
}

/** What models take for known, and KaTeX doesn't know. */
export const TEX_MACROS: Readonly<Record<string, string>> = Object.fromEntries([
  ...FUNCTIONS.split(' ').map((name) => [`\\${name}`, `\\operatorname{${name}}`]),
  ...Object.entries(SIGNS).map(([name, tex]) => [`\\${name}`, tex]),
])
