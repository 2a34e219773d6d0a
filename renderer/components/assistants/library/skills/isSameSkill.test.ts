import { expect, it } from 'vitest'

import { isSameSkill } from './isSameSkill'

const GITHUB = 'https://github.com/ann/tools'
const found = (installSource: string, sourceUrl: string, name = 'PDF') => ({ installSource, sourceUrl, name })

it.each([
  ['https://clawhub.ai/ann/skills/pdf', found('clawhub:ann/pdf', 'https://clawhub.ai/ann/skills/pdf'), true],
  [`${GITHUB}/tree/main/pdf`, found('claude-plugins:ann/tools/pdf', `${GITHUB}/tree/master/pdf`), true],
  [GITHUB, found('skills.sh:ann/tools/pdf', 'https://skills.sh/ann/tools/pdf'), true],
  [GITHUB, found('skills.sh:ann/tools/tides', 'https://skills.sh/ann/tools/tides', 'tides'), false],
  [GITHUB, found('skills.sh:ann/tools2/pdf', 'https://skills.sh/ann/tools2/pdf'), false],
])('knows whether the skill from %s is %j', (sourceUrl, result, expected) => {
  expect(isSameSkill({ source: 'marketplace', sourceUrl, name: 'pdf' }, result)).toBe(expected)
})
