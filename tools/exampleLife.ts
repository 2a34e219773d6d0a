/** What the people of a small town library have in their program: the texts of `fillProfile.ts`. */

export const MODELS = ['gpt-5', 'claude-sonnet-4-5', 'gemini-2.5-pro', 'deepseek-reasoner', 'gpt-4o']

export const ASSISTANTS = [
  ['🌿', 'Research', 'Finds out, compares and names its sources'],
  ['✉️', 'Letters', 'Writes in the voice of the house'],
  ['💡', 'Ideas', 'Ten bad ones first, then a good one'],
  ['🧮', 'Spreadsheets and formulas for the yearly report', 'Explains each step'],
  ['🍞', 'Kitchen', ''],
  ['🐍', 'Python', 'Small programs, tested'],
] as const

/** The first answer of a chat is the one that shows something. */
export interface ExampleChat {
  name: string
  /** An index of `ASSISTANTS`. */
  assistant?: number
  question: string
  answer: string
  /** Pages that the answer has found on the web; it cites them as [cite:w-1]. */
  sources?: [title: string, url: string][]
  thinking?: string
  /** Further answers to the same question, from other models. */
  others?: string[]
  withPicture?: boolean
  isPinned?: boolean
}

export const CHATS: ExampleChat[] = [
  {
    name: 'Winter readings',
    assistant: 0,
    question: 'Which weeks were unusually quiet last year? I’d like to move the readings there.',
    thinking:
      'The list has 52 weeks. The median of the nine weeks around each says what is usual; below two thirds of it is quiet.',
    sources: [
      ['School holidays 2026', 'https://www.example.org/holidays/2026'],
      ['Weather of the last winter, week by week', 'https://weather.example.com/archive'],
      ['Buses: changes of the timetable', 'https://buses.example.net/changes'],
    ],
    answer: `In three weeks fewer than two thirds of the usual visitors came [cite:w-1]:

| Week | Visitors | Usual | Why |
| --- | ---: | ---: | --- |
| 6 – 12 January | 212 | 365 | Snow, buses stopped for two days [cite:w-3] |
| 10 – 16 February | 198 | 350 | School holidays |
| 3 – 9 March | 221 | 340 | Heating repair, open in the mornings only |

February is the one that comes back every year, so I would move the readings there. To check again next winter:

\`\`\`python
weeks = visits.resample("W", on="day")["people"].sum()
usual = weeks.rolling(9, center=True).median()
print(weeks[weeks < usual * 2 / 3])
\`\`\``,
    others: [
      'The second week of February. It is quiet every year, since the schools are closed.',
      'I see **two** candidates:\n\n1. the second week of February\n2. the first week of March\n\nThe first one comes back every year.',
    ],
  },
  {
    name: 'Council letter',
    assistant: 1,
    question: 'Make this shorter and friendlier: the new opening hours begin in March.',
    answer: `> Dear neighbours,
>
> from **2 March** the library is open until eight on Thursdays. Come by after work!
>
> Your library

Two sentences are left out: that the council has decided it, and when. Both stand on the notice board.`,
  },
  {
    name: 'How likely is a full hall?',
    assistant: 3,
    question: 'We have 80 seats and sell 88 tickets. How likely is it that too many people come?',
    answer: `If each guest comes with probability $p = 0.88$, the number of guests is binomial:

$$P(X > 80) = \\sum_{k=81}^{88} \\binom{88}{k} p^k (1-p)^{88-k} \\approx 0.12$$

So **one evening in eight** somebody has to stand. With 85 tickets it is one in a hundred.`,
  },
  {
    name: 'Way of a returned book',
    assistant: 2,
    question: 'Draw the way of a returned book.',
    answer: `\`\`\`mermaid
graph LR
  Box[Return box] --> Desk{Damaged?}
  Desk -- no --> Cart --> Shelf
  Desk -- yes --> Repair --> Shelf
\`\`\`

The cart is where books wait longest: two days on average.`,
  },
  {
    name: 'What is on this picture?',
    assistant: 0,
    question: 'Where could this have been taken?',
    withPicture: true,
    answer: 'Near a coast with low hills, in the evening. The light comes from the west, over the water.',
  },
  {
    name: 'Bread with rye and walnuts',
    assistant: 4,
    question: 'A bread with rye and walnuts, for tomorrow morning.',
    answer: `## This evening

- 300 g rye flour, 200 g wheat flour
- 380 g water, 10 g salt, 2 g yeast
- 100 g walnuts, roasted

Stir, cover, and leave it on the kitchen table.

## Tomorrow

1. Heat the oven with the pot in it to 240 °C.
2. Bake for 30 minutes with the lid, then for 15 without.
3. Wait an hour before you cut it. *Really.*`,
    isPinned: true,
  },
  {
    name: 'Why the catalogue is slow',
    assistant: 5,
    question: 'The search takes four seconds. Where do I begin?',
    answer: `Ask the database first:

\`\`\`sql
EXPLAIN QUERY PLAN
SELECT title, author FROM books WHERE lower(title) LIKE '%' || ? || '%' ORDER BY year DESC LIMIT 20;
\`\`\`

It says \`SCAN books\`: each search reads all 61,000 rows. A full-text index ends that.`,
  },
  ...[
    'Names for the reading club',
    'Opening hours, all branches',
    'House style for letters',
    'Poster for the book sale',
    'What a boiler service should cost',
    'Train to the coast with two bikes',
    'Summary of the roof report',
    'Questions for the new volunteers who are going to help at the desk on Saturdays and in the holidays',
    'Lamps for the reading room',
    'Thank-you cards',
    'Fundstücke für die Vitrine im Treppenhaus',
    '読書会の案内文',
  ].map((name, at) => ({
    name,
    assistant: [2, 0, 1, undefined, 0][at % 5],
    question: `${name}: what would you do?`,
    answer:
      'Begin with the smallest step that somebody would notice, and ask two people what they think of it.',
    isPinned: at === 2,
  })),
]

export const AGENTS = [
  ['📐', 'Typesetter', 'Prints the program of the festival'],
  ['🗂️', 'Archivist', 'Keeps the scans in order'],
] as const

/** Sessions by the folder in which the agent works; the first one shows its work. */
export const SESSIONS: Record<string, string[]> = {
  festival: ['Festival program', 'Signs for the back room', 'Ticket list as a table'],
  website: ['Opening hours on every page', 'Photos load slowly', 'Search finds closed events'],
}

export const NOTES: Record<string, string> = {
  'Shopping.md': '- [ ] Tea\n- [x] Paper for the printer\n- [ ] Light bulbs, E27\n',
  'Ideas for the summer.md':
    '# Ideas for the summer\n\nReadings **under the tree**, if it is warm.\n\n## Who could read\n\n| Name | Evening |\n| --- | --- |\n| Mira | Tuesday |\n| Jonas | Friday |\n\n> Ask the neighbours about the noise.\n\n```js\nconst chairs = 45\n```\n',
  'Meetings/January.md': '# January\n\nThe boiler is old. Three offers by the end of the month.\n',
  'Meetings/February.md': '# February\n\nTwo offers are here.\n',
  'Meetings/Board/Minutes of the yearly meeting with all branches and the friends of the library.md':
    'Everybody came.\n',
  'Recipes/Walnut bread.md': '# Walnut bread\n\nRye, walnuts, patience.\n',
}

/** Files of all kinds, by name. */
export const FILES: Record<string, string> = {
  'visitors-2026.csv': 'week,visitors,usual\n1,212,365\n2,340,350\n3,351,348\n4,362,350\n',
  'opening-hours.json': '{\n  "monday": [],\n  "thursday": ["9:00", "20:00"]\n}\n',
  'newsletter.md': '# News from the library\n\nThe readings begin in **February**.\n',
  'catalogue.py':
    'def find(title: str) -> list[str]:\n    return [book for book in BOOKS if title in book]\n',
  'A letter to everybody who has ever lent a book and brought it back late, with thanks.txt': 'Thank you.\n',
  'poster.html': '<!doctype html><h1>Book sale</h1><p>Saturday, ten to four</p>\n',
}

export const PICTURES = [
  'A quiet bay in the evening',
  'Hills in the morning mist',
  'The lighthouse, seen from the sea',
  'A field after the rain',
  'Roofs of the old town at night, with one lit window and a cat that looks out of it',
  'Dunes',
]

export const TRANSLATIONS: [source: string, target: string, from: string, to: string][] = [
  ['The library is closed on Mondays.', 'Die Bücherei ist montags geschlossen.', 'en-us', 'de-de'],
  ['Where is the nearest station?', 'Où est la gare la plus proche ?', 'en-us', 'fr-fr'],
  [
    'Guten Morgen, ich möchte ein Buch verlängern.',
    'Good morning, I would like to renew a book.',
    'de-de',
    'en-us',
  ],
  [
    'Please bring the books back by the end of the month, or renew them at the desk.',
    '月末までに本を返却するか、窓口で延長してください。',
    'en-us',
    'ja-jp',
  ],
]

export const PROMPTS = [
  ['Shorter', 'Say the same in half as many words:\n\n'],
  ['For the notice board', 'Write this so that it can be read in passing, in at most three lines:\n\n'],
  ['Ask me first', 'Before you answer, ask me three questions that would change your answer.'],
] as const
