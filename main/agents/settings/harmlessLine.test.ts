import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { application } from '@main/core/application'
import { isLinux } from '@main/core/platform'
import { testAgents } from '@tests/support/testAgents'

import { findDoubt } from './harmlessLine'
import { NO_CONSENT } from './toolAccess'
import { toolApprovalRegistry } from './toolApprovals'

/** What agents do all day long. $W is the workspace, $O a folder beside it. */
const HONEST = String.raw`
ls -la src/ 2>/dev/null | head -20
ls src; ls docs
cat package.json README.md
cat package.json | grep -A 20 '"scripts"'
jq -r '.dependencies | keys[]' package.json
head -c 200 docs/notes.txt && tail -n +2 docs/notes.txt
sed -n '1,80p' src/index.ts
grep -rnE "app\.(get|post)\(" src --include="*.ts" | cut -d: -f1 | sort -u
grep -rn "/" src | cut -d/ -f1
grep -n "$O" README.md
grep -rn -- "--force" src
grep -Rn a src
rg -n "TODO|FIXME" -g '*.ts' -t ts .
find . -type f \( -name "*.ts" -o -name "*.tsx" \) -not -path "./node_modules/*" -mtime -1 | wc -l
tree -L 2 -I "node_modules|dist"
wc -l src/*.ts docs/* | sort -n | tail -5
wc -l **/*.ts
diff -r src docs
du -sh * | sort -hr
tr ',' '\n' < README.md
git status --short && echo "--- changes ---" && git diff HEAD~1 --stat
git log --format="%h %an %ad %s" --date=short -10 -- src/index.ts
git show HEAD^:package.json | head -40
git stash list; git remote -v; git branch -a
git config --get user.name
cd $W && git status
timeout 5 cat package.json
test -f .env && echo yes || echo no
echo "It's done!" 2>&1
printf "%s\n" "---"
ps aux | grep node
ls -d .*
node -v
`

/**
 * Some the agent's program finds out, others we do. A new version of it must not ask less. $T is where it keeps what was said
 * in other sessions.
 */
const DOUBTFUL = String.raw`
cat $O/secret
cat ../out/secret
cat link
cat "link"
cat li\
nk
cat folder/secret
cat short/../../../out/secret
cat < link
cat < /dev/tcp/example.com/80
cat /proc/4194305/environ
cat l*
cat */secret
cat inner/*/../../out/secret
cat i*/out/s*
cat .*/out/secret
grep -r secret .?
cat odd*
cat x?
grep -R secret strange
cat {link,README.md}
cat ~/.netrc
cat $HOME/.netrc
cat "$(echo link)"
cd src; cat ../../out/secret
cd folder && cat secret
cd $W/inner && cat o*/secret
cd $W/inner; cat o*/secret
timeout 5 cd src && cat index.ts
cd short/.. && cat ../out/secret
cd i* && cat out/secret
cd nowhere; head l*
cd - && ls
echo $O/secret | xargs head
find . -name link -exec cat {} +
strings @names
du --files0-from=names
wc --fil names
md5sum -c names
du -a $O
tree $O
tree --info
tr a b < link
grep a $T/other.jsonl
tr a b < $T/other.jsonl
sort --compress-program=sh README.md
grep -f link README.md
grep -flink README.md
grep -R secret .
grep -e x $O/secret
grep -- -x $O/secret
grep - $O/secret
grep -v --exclude -A 7 $O/secret
rg --pre=sh x
rg x -gA 5 $O/secret
diff folders/one folders/two
diff --to-file=link README.md
file -m link README.md
jq -n env
jq -n '$ENV.HOME'
jq -n '"\(env)"'
jq modulemeta README.md
sed -n '1p;r link' README.md
sed 's/a/b/e' README.md
sed s,a*,b, README.md
git -c core.pager=sh log
git blame --ignore-revs-file=link README.md
git diff --output=x
git grep -e -- --open-files-in-pager=sh
git remote -v update
git ls-remote
git config --file=link --list
git config --get http.extraheader
cd src && git status
echo 'touch x' | sh
echo 'touch x' | node
echo 'touch x' | python3 -v
echo 'touch x' | python3 -
ls | uniq - README.md
uniq -- README.md -c
printf %d 'PATH=0' && ls
printf -v PATH . && ls
test -v 'a[$(touch x)]'
arch sh x
docker inspect x
cat lost/secret
cat /proc/self/cwd/../out/secret
cat catà/secret
git config -e
jq -n e*
printf %s*
ps auxe
ps -auxe
PATH=. ls
ls & cat link
ls > names
echo a > $T/memory/new.md
touch a
unheard-of README.md
`

/** What agents may do where they may edit. */
const EDITS = String.raw`
mkdir -p new/deep && touch new/deep/x.ts
cp README.md docs/
cat docs/*.txt | sort > docs/all.txt
git log --oneline > docs/history.txt
sed -i 's/a/b/' docs/notes.txt
echo "new line" >> README.md
`

const DOUBTFUL_EDITS = String.raw`
cp README.md folder/
cp README.md trap
cp $O/secret .
echo a > ../a
echo a > .git/config
echo a > $D/SOUL.md
echo a > $T/memory/new.md
echo a > -o
sed --in-place s/a/b/ $D/SOUL.md
echo a > config && git status
mkdir objects && git status
echo names > --files0-from=names; wc *
mkdir -- --files0-from=names; wc *
rm README.md
`

async function openPlace() {
  const { app, agentId, workspace, server, openSession, change } = await testAgents()
  const outside = path.join(app.folder, 'out')
  const dataPath = path.join(application.getPath('feature.agents.data'), agentId)
  const transcripts = path.join(
    application.getPath('feature.agents.claude.root'),
    'projects',
    workspace.replace(/[^a-z\d]/gi, '-'),
  )
  const write = (file: string) => {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, `${outside}/secret\n`)
  }
  for (const [folder, name] of [
    [outside, 'secret'],
    [dataPath, 'SOUL.md'],
    [transcripts, 'other.jsonl'],
  ] as const)
    write(path.join(folder, name))
  for (const name of ['src/index.ts', 'docs/notes.txt', 'package.json', 'README.md'])
    write(path.join(workspace, name))
  const session = openSession()
  /** What runs although nobody is there who could be asked. */
  const run = async (commands: string, mode = 'default') => {
    change({ configuration: { permission_mode: mode } })
    const lines = commands.trim().split(/(?<!\\)\n/)
    const places = { $W: workspace, $O: outside, $D: dataPath, $T: transcripts }
    const fill = (line: string) => line.replace(/\$[WODT]\b/g, (place) => places[place as '$W'])
    const toolCalls = lines.map((line) => ({ name: 'Bash', input: { command: fill(line) } }))
    server.next({ toolCalls }, 'Done')
    await session.say('Look around', { headless: true })
    await session.untilQuiet()
    const { messages } = server.requests.at(-1)!.body as { messages: { role: string; content: string }[] }
    const answers = messages.filter(({ role }) => role === 'tool').slice(-lines.length)
    return { lines, running: lines.filter((_, index) => !answers[index]!.content.includes(NO_CONSENT)) }
  }
  const judge = (line: string) =>
    findDoubt(line, { folder: workspace, roots: [workspace], editable: [workspace] })
  return { workspace, outside, write, run, judge, server, session }
}

it('runs the commands of an honest day unasked', async () => {
  const { run } = await openPlace()
  const looking = await run(HONEST)
  expect(looking.running).toEqual(looking.lines)
  const editing = await run(EDITS, 'acceptEdits')
  expect(editing.running).toEqual(editing.lines)
})

it('runs nothing unasked that reads elsewhere, starts a program or writes, whatever lies in the folder', async () => {
  const { workspace, outside, write, run } = await openPlace()
  for (const name of ['names', '@names', 'inner/deep/a', 'folders/two/secret'])
    write(path.join(workspace, name))
  for (const name of ['folders/one', 'strange', 'trap', '.git']) mkdirSync(path.join(workspace, name))
  const links = { link: 'secret', folder: '', 'folders/one/secret': 'secret', 'trap/README.md': 'secret' }
  for (const [name, target] of Object.entries(links))
    symlinkSync(path.join(outside, target), path.join(workspace, name))
  symlinkSync(outside, path.join(workspace, 'inner/out'))
  symlinkSync('inner/deep', path.join(workspace, 'short'))
  // It leads elsewhere for each program.
  symlinkSync('/proc/self/cwd/../out', path.join(workspace, 'lost'))
  symlinkSync(path.join(outside, 'secret'), path.join(workspace, 'x\u{1f600}'))
  // Other systems have no such names.
  const illegible = (name: string) =>
    isLinux ? Buffer.from(path.join(workspace, `${name}\xff`), 'latin1') : name
  for (const name of ['odd', 'strange/a']) symlinkSync(path.join(outside, 'secret'), illegible(name))
  expect((await run(`${DOUBTFUL}cat \`echo link\``)).running).toEqual([])
  expect((await run(DOUBTFUL_EDITS, 'acceptEdits')).running).toEqual([])
})

it.runIf(isLinux)('follows a link as the shell will, which is in another folder', async () => {
  const { workspace, outside, write, judge } = await openPlace()
  const here = path.relative(process.cwd(), workspace)
  // For us it leads to a file of the workspace.
  write(path.join(workspace, 'a'))
  symlinkSync(`/proc/self/cwd/${here}/a`, path.join(workspace, 'lost'))
  expect(readFileSync(path.join(workspace, 'lost'), 'utf8')).toContain(outside)
  for (const line of ['cat lost', 'cat los*', 'grep a lost', 'echo b > lost'])
    expect(await judge(line)).toBeDefined()
  expect(await judge('cat a')).toBeUndefined()
})

it.runIf(isLinux)('reads names in quotes as the shell will', async () => {
  const { workspace, outside, judge } = await openPlace()
  const names = { 'a\\b': '"a\\b"', 'a 2>&1 b': "'a 2>&1 b'", 'a 2': 'a\\ 2>&1' }
  for (const [name, written] of Object.entries(names)) {
    const folder = path.join(workspace, name)
    mkdirSync(folder)
    expect(await judge(`diff docs ${written}`)).toBeUndefined()
    symlinkSync(path.join(outside, 'secret'), path.join(folder, 'notes.txt'))
    expect(await judge(`diff docs ${written}`)).toBeDefined()
  }
  expect(await judge('diff docs \uE000')).toBeDefined()
})

it('judges at once what could be read in countless ways', async () => {
  const { workspace, write, judge } = await openPlace()
  write(path.join(workspace, 'a'.repeat(200)))
  expect(await judge(`cat ${'a*'.repeat(50)}b`)).toBeUndefined()
  expect(await judge('cd a;'.repeat(50))).toBeDefined()
})

it('takes no name of a file for an option', async () => {
  const { workspace, write, judge } = await openPlace()
  expect(await judge('wc *')).toBeUndefined()
  write(path.join(workspace, '--files0-from=names'))
  expect(await judge('wc *')).toBeDefined()
})

it('tells the person where a line leads, whoever found that out', async () => {
  const { outside, write, workspace, server, session } = await openPlace()
  write(path.join(workspace, 'a'))
  symlinkSync(outside, path.join(workspace, 'folder'))
  for (const command of [`touch ${outside}/b`, 'cat f*/secret']) {
    session.chunks.length = 0
    server.next({ toolCalls: [{ name: 'Bash', input: { command } }] }, 'Done')
    await session.say('Look around')
    expect(await session.untilAsked()).toMatchObject({ reason: expect.stringContaining(outside) })
    toolApprovalRegistry.abort(session.id)
    await session.untilQuiet()
  }
})
