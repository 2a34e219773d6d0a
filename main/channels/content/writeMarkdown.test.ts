import { formulaToText } from '@shared/markdown/formulaText'
import { expect, it } from 'vitest'

import { createMarkdownWriter, toSimpleMarkdown, toStandardMarkdown } from './writeMarkdown'

it.each([
  ['<b>See www.a.example</b> now', '**See www.a.example** now'],
  [
    '<table><tr><th>a</th><th>b</th></tr><tr><td>1</td><td><b>2</b></td></tr></table>',
    '```\na | b\n--|--\n1 | 2\n```',
  ],
  ['<div>10<sup>6</sup> and <i>more</i></div>', '10⁶ and *more*'],
  ['> one<br>two\n>\n> | a |\n> |---|\n> | 1 |', '> one\n> two\n>\n> ```\n> a\n> -\n> 1\n> ```'],
  ['| 名称 | 数 |\n|---|---|\n| a | 1 |', '```\n名称 | 数\n-----|---\na    | 1 \n```'],
  [
    '| Hall |\n|---|\n| [A](https://a.example/?q=(1)) |\n| https://b.example |',
    '```\nHall             \n-----------------\nA                \nhttps://b.example\n```\n[A](<https://a.example/?q=(1)>)',
  ],
  [
    '1. To do:\n   - [x] **a** [b]\n   - [ ] c[^1]\n\n![Map](https://a.example/b.png)\n\n[^1]: Or *d*.',
    '1. To do:\n   - ☑ **a** [b]\n   - ☐ c[1]\n\n[Map](https://a.example/b.png)\n\n[1] Or *d*.',
  ],
  [
    '<ruby>漢字<rt>かんじ</rt></ruby>と<ruby>字<rp>(</rp><rt>じ</rt><rp>)</rp></ruby>',
    '漢字(かんじ)と字(じ)',
  ],
  ['<div>\n<ruby>漢字<rt>かんじ</rt></ruby></div>', '漢字(かんじ)'],
  ['so $E_c=\\frac{1}{2}mv^2$, $5 and *$x$*', 'so E_c = ½mv², $5 and *x*'],
  ['| $\\|v\\|$ |\n|---|\n| $\\frac{a+b}{2}$ |', '```\n‖v‖      \n---------\n(a + b)/2\n```'],
  [
    'See [**Report**][1], [2] and [it](notes/a.md).\n\n[1]: https://a.example/b "B"\n[2]: https://c.example',
    'See [**Report**](<https://a.example/b>), [2](<https://c.example>) and it.',
  ],
  [
    '| a |\n|---|\n| <ol><li>b</li><li>**c**</li></ol> |\n\nSo:<ul><li>d</li></ul>e',
    '```\na        \n---------\n1. b 2. c\n```\n\nSo:\n• d\ne',
  ],
  ['<div>\n  <b>\n    a\n  </b>\n</div>', 'a'],
  ['<ol start="3"><li>a<ul><li>b</li></ul></li>\n<li><b>c</b></li></ol>', '3. a\n   - b\n4. **c**'],
  ['&euro;5&nbsp;&ndash; &lt;b&gt; &#42;', '€5\u00A0– <b> &#42;'],
  ['[![CI](https://a.example/b.png)](https://a.example)\n\n<!-- c -->\n\nd', '[CI](https://a.example)\n\nd'],
  ['<div\nwithout an end', '<div  \nwithout an end'],
])('writes %j for platforms that know little of it', (markdown, simple) => {
  expect(toSimpleMarkdown(markdown)).toBe(simple)
})

it.each([
  ['x_{ab}^2 = \\frac{\\Delta x}{\\Delta t}, 10^{-3}', 'x_ab² = Δx/Δt, 10⁻³'],
  ['\\frac{1}{v^2}\\frac{\\mu_0 I}{2\\pi r}', '1/v²·μ₀I/(2πr)'],
  ['3\\sin^2\\theta + \\sqrt{x+1}', '3 sin² θ + √(x + 1)'],
  ['\\ce{^{235}_{92}U -> SO4^2-}', '²³⁵₉₂U → SO₄²⁻'],
  ['9{,}8\\,\\text{m/s}^2 \\text{ (gravitación)}', '9,8 m/s² (gravitación)'],
  ['\\text{pressão} · \\text{fenêtre} · \\text{nếu là chiều}', 'pressão·fenêtre·nếu là chiều'],
  ['a = 1 \\\\ b = 2', 'a = 1\nb = 2'],
  ['\\begin{aligned} F &= ma \\\\ &= 5 \\end{aligned}', 'F = ma\n= 5'],
  ['\\begin{cases} x & x > 0 \\\\ y, & \\text{else} \\\\ z &= 5 \\end{cases}', '{x, x > 0; y, else; z = 5}'],
  ['\\begin{pmatrix} a & b \\\\ c & -d \\end{pmatrix}', '(a, b; c, −d)'],
  ['\\SI{9,8}{\\metre\\per\\second\\squared}, \\qty{1.5e-3}{\\kilo\\gram}', '9,8 m/s², 1.5 × 10⁻³ kg'],
  ['\\unit{\\gram\\per\\cubic\\centi\\metre}, \\unit{\\watt\\per\\square\\metre}', 'g/cm³, W/m²'],
  ['\\frac{1}{\\sqrt{2}}x + \\frac{1}{2}', '1/√2·x + ½'],
  ['\\frac{h}{2}(a+b), \\sqrt{2}a, \\frac{d}{dx}x^2', 'h/2·(a + b), √2·a, d/dx x²'],
  ['\\max_x f(x^*)', 'max_x f(x∗)'],
  ['P(1+r)^{nt}, e^{x}y, e^{xy}, {a^b}^c, 2^{2^n}', 'P(1 + r)^(nt), e^x y, e^(xy), (a^b)^c, 2^(2ⁿ)'],
  ['x_i j, x_{ij}, a^n\\sqrt{3}, 5^2 3', 'x_i j, x_ij, aⁿ·√3, 5²·3'],
  ['\\sqrt{x}^2, \\sqrt{x^2}, 2\\sqrt[3]{x}, 2\\sqrt[n]{x}', '(√x)², √(x²), 2∛x, 2·ⁿ√x'],
  ['1\\frac{3}{5}, 2\\frac{1}{2}, 0{,}1\\overline{6}', '1 3/5, 2½, 0,16̅'],
  [
    '\\frac{a}{b}:\\frac{c}{d}, a/\\frac{b}{c}, \\frac{n}{2}!, \\sqrt{n!}',
    'a/b : (c/d), a/(b/c), (n/2)!, √(n!)',
  ],
  ['\\frac{a}{b}\\vec{c}, \\frac{a}{b}\\,c, \\frac{a}{b}\\{c\\}', 'a/b·c⃗, a/b·c, a/b·{c}'],
  ['\\sin\\frac{x}{2}, \\frac{\\sin x}{2}, \\log_a b', 'sin(x/2), (sin x)/2, log_a b'],
  [
    '\\frac{\\text{new - old}}{\\text{old price}}, \\frac{\\text{J}}{\\text{kg K}}',
    '(new - old)/(old price), J/(kg K)',
  ],
  ['\\binom{n}{2} + \\underbrace{a+b}_{c}, \\underset{x}{\\min} f', 'C(n, 2) + a + b (= c), min_x f'],
  ['\\underset{x}{\\operatorname{arg\\,max}} f', 'arg max_x f'],
  ['\\overline{x^2} - \\overline{x}^2, \\underline{x}', '(̅x̅²̅)̅ − x̅², x̲'],
  ['\\{x \\mid |x| < 2\\}, |\\psi\\rangle, x \\in \\mathbb{R}', '{x | |x| < 2}, |ψ⟩, x ∈ ℝ'],
  ['\\ce{CH3-CH2-OH}, \\SI{5}{\\metre\\second}', 'CH₃−CH₂−OH, 5 m s'],
  ['\\SI{5}{\\kg\\m\\per\\s}, \\SI{2}{\\mmol\\per\\L}', '5 kg m/s, 2 mmol/L'],
  // Each line above a letter once doubled the text.
  [`${'\\overline{'.repeat(40)}x${'}'.repeat(40)}`, 'x̅'],
  ['[A](t) = [A]_0, [-2; 3[, \\overline{AB}^2', '[A] (t) = [A]₀, [−2; 3[, (A̅B̅)²'],
  ['H2O, P1, x_1 2', 'H2O, P1, x₁·2'],
  ['x = \\frac{a}{b}.', 'x = a/b.'],
  ['E_c = ', 'E_c ='],
  ['3 \\underline{\\qquad} + \\boxed{\\phantom{0}} = 8', '3____ + □ = 8'],
  ['a = b \\label{eq:1}', 'a = b'],
  ['\\frac{20}{80} = 25% \\text{ (50% of 50%)}, x = 5 % note', '20/80 = 25% (50% of 50%), x = 5'],
  [
    '5\\text{ m^2}, x_\\text{CO_2}, \\text{R&D_cost in $}, \\text{if $x_1$}',
    '5 m², x_(CO₂), R&D_cost in $, if x₁',
  ],
  ['3,5 \\cdot 2 = 7,0 &lt; 1,000', '3,5·2 = 7,0 < 1,000'],
  ['(3,4), [0,1], \\{1,2\\}, 1,2,3, (3,5 - 1)', '(3, 4), [0, 1], {1, 2}, 1, 2, 3, (3,5 − 1)'],
  ['\\sen x, \\abs{x}, \\begin{tabular}{c} a \\end{tabular}', 'sen x, |x|, a'],
  ['\\newcommand{\\abs}[1]{2#1} \\abs{x}, \\lang x \\rang', '2x, ⟨x⟩'],
  ['\\nope{x}', '$\\nope{x}$'],
])('writes %j in letters and signs', (value, text) => {
  expect(formulaToText({ type: 'inlineMath', value })).toBe(text)
})

it.each([
  ['a *b* $|x|$ for $5\n\n$$\ny^2\n$$\n\n`$c$`', 'a *b* ∣x∣ for $5\n\ny²\n\n`$c$`'],
  [
    '| a<br>b | H<sub>2</sub>O |\n|---|---|\n| $|x|$ | `c\\|d` |',
    '| a b | H₂O |\n|---|---|\n| ∣x∣ | `c\\|d` |',
  ],
  ['> [!TIP]\n> Press <kbd>A</kbd>[^1]\n\n[^1]: Or b.', '> **Tip**\n> Press A[1]\n\n[1] Or b.'],
])('writes %j for platforms that have tables', (markdown, standard) => {
  expect(toStandardMarkdown(markdown)).toBe(standard)
})

it('writes a text without any marks for platforms that know none', () => {
  const same = (text: string) => text
  const toPlainText = createMarkdownWriter({
    isPlain: true,
    escapeText: same,
    escapeCode: same,
    link: (text, url) => `${text} (${url})`,
    escapeUrl: same,
    quote: '> ',
    hasLanguages: false,
  })
  expect(toPlainText('## A **b**\n\n`c` and [d](https://e.example), $\\frac{1}{2}$\n\n```js\nf()\n```')).toBe(
    'A b\n\nc and d (https://e.example), ½\n\nf()',
  )
  expect(toPlainText('Now:\n2. a\n1. b\n\nc')).toBe('Now:\n\n2. a\n1. b\n\nc')
})
