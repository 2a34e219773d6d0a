import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'

import { isLinux } from '@main/core/platform'
import { testApp } from '@tests/support/testApp'

import { findDoubt } from './harmlessLine'

/** What agents do all day long. $W is the workspace, $O a folder beside it. */
const HONEST = String.raw`
ls -la src/ 2>/dev/null | head -20
ls src; ls docs
cat package.json README.md
cat package.json | grep -A 20 '"scripts"'
jq -r '.dependencies | keys[]' package.json
jq '.env' package.json
jq .name package.json src/*
head -c 200 docs/notes.txt && tail -n +2 docs/notes.txt
sed -n '1,80p' src/index.ts
cat README.md | sed 's|a/b|c|g' | head
grep -rnE "app\.(get|post)\(" src --include="*.ts" | cut -d: -f1 | sort -u
grep -rn "/" src | cut -d/ -f1
grep -n -A 5 "$O" README.md
grep -rn -- "--force" src
grep -Rn a src
rg -n "TODO|FIXME" -g '*.ts' -t ts .
find . -type f \( -name "*.ts" -o -name "*.tsx" \) -not -path "./node_modules/*" -mtime -1 | wc -l
tree -L 2 -I "node_modules|dist"
wc -l src/*.ts docs/* | sort -n | tail -5
wc -l **/*.ts
diff -r src docs
du -sh * | sort -hr
sort -t, -k3 -nr docs/notes.txt | uniq -c
tr ',' '\n' < README.md
file docs/* && stat -c '%s %n' src/*
git status --short && echo "--- changes ---" && git diff HEAD~1 --stat
git log --format="%h %an %ad %s" --date=short -10 -- src/index.ts
git show HEAD^:package.json | head -40
git stash list; git remote -v; git branch -a
git config --get user.name
cd $W && git status
cd src && cat index.ts ../README.md
timeout 5 cat package.json
test -f .env && echo yes || echo no
echo "It's done!" 2>&1
printf "%s\n" "---"
ps aux | grep node
ls -d .*
node -v
`

/** Nobody has to know the trick: only what is known passes. */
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
timeout 5 cd src && cat index.ts
cd short/.. && cat ../out/secret
echo $O/secret | xargs head
find . -name link -exec cat {} +
strings @names
du --files0-from=names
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
file -m link README.md
jq -n env
jq -n '$ENV.HOME'
jq -n '"\(env)"'
sed -n '1p;r link' README.md
sed 's/a/b/e' README.md
sed s,a*,b, README.md
git -c core.pager=sh log
git blame --ignore-revs-file=link README.md
git diff --output=x
git grep -e -- --open-files-in-pager=sh
git remote -v update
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
arch sh x
ls ...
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
touch a
unheard-of README.md
`

async function openPlace() {
  const app = await testApp({ services: {} })
  const [workspace, outside] = ['workspace', 'out'].map((name) => path.join(app.folder, name))
  const write = (file: string) => {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, `${outside}/secret\n`)
  }
  write(path.join(outside!, 'secret'))
  for (const name of ['src/index.ts', 'docs/notes.txt', 'package.json', 'README.md'])
    write(path.join(workspace!, name))
  const judge = async (commands: string, editable: string[] = []) => {
    const passing: string[] = []
    const lines = commands.trim().split(/(?<!\\)\n/)
    for (const line of lines) {
      const command = line.replaceAll('$W', workspace!).replaceAll('$O', outside!)
      if (!(await findDoubt(command, { folder: workspace!, roots: [workspace!], editable })))
        passing.push(line)
    }
    return { lines, passing }
  }
  return { workspace: workspace!, outside: outside!, write, judge, [Symbol.asyncDispose]: () => app.stop() }
}

it('lets the commands of an honest day pass', async () => {
  await using place = await openPlace()
  const { lines, passing } = await place.judge(HONEST)
  expect(passing).toEqual(lines)
})

it('lets nothing pass that reads elsewhere, runs a program or writes, whatever lies in the folder', async () => {
  await using place = await openPlace()
  const { workspace, outside, write, judge } = place
  for (const name of ['names', '@names', 'inner/deep/a', 'folders/two/secret'])
    write(path.join(workspace, name))
  mkdirSync(path.join(workspace, 'folders/one'))
  const links = { link: 'secret', folder: '', 'folders/one/secret': 'secret' }
  for (const [name, target] of Object.entries(links))
    symlinkSync(path.join(outside, target), path.join(workspace, name))
  symlinkSync(outside, path.join(workspace, 'inner/out'))
  symlinkSync('inner/deep', path.join(workspace, 'short'))
  // It leads elsewhere for each program.
  symlinkSync('/proc/self/cwd/../out', path.join(workspace, 'lost'))
  symlinkSync(path.join(outside, 'secret'), path.join(workspace, 'x\u{1f600}'))
  mkdirSync(path.join(workspace, 'strange'))
  // Other systems have no such names.
  const illegible = (name: string) =>
    isLinux ? Buffer.from(path.join(workspace, `${name}\xff`), 'latin1') : name
  for (const name of ['odd', 'strange/a']) symlinkSync(path.join(outside, 'secret'), illegible(name))
  expect((await judge(`${DOUBTFUL}cat \`echo link\``)).passing).toEqual([])
})

it.runIf(isLinux)('follows a link as the shell will, which is in another folder', async () => {
  await using place = await openPlace()
  const { workspace, outside, write, judge } = place
  const here = path.relative(process.cwd(), workspace)
  // For us it leads to a file of the workspace.
  write(path.join(workspace, 'a'))
  symlinkSync(`/proc/self/cwd/${here}/a`, path.join(workspace, 'lost'))
  expect(readFileSync(path.join(workspace, 'lost'), 'utf8')).toContain(outside)
  expect((await judge('cat lost\ncat los*\ncat a\necho b > lost', [workspace])).passing).toEqual(['cat a'])
})

it('judges at once what could be read in countless ways', async () => {
  await using place = await openPlace()
  place.write(path.join(place.workspace, 'a'.repeat(200)))
  const lines = `ps ${'a'.repeat(50)}1\ncat ${'a*'.repeat(50)}b`
  expect((await place.judge(lines)).passing).toEqual([`cat ${'a*'.repeat(50)}b`])
})

it('takes no name of a file for an option', async () => {
  await using place = await openPlace()
  expect((await place.judge('sort *')).passing).toEqual(['sort *'])
  place.write(path.join(place.workspace, '--compress-program=sh'))
  expect((await place.judge('sort *')).passing).toEqual([])
})

it('lets edits pass where they are allowed', async () => {
  await using place = await openPlace()
  const { workspace, outside, judge } = place
  symlinkSync(outside, path.join(workspace, 'folder'))
  mkdirSync(path.join(workspace, '.git'))
  mkdirSync(path.join(workspace, 'trap'))
  symlinkSync(path.join(outside, 'secret'), path.join(workspace, 'trap/README.md'))
  const allowed = String.raw`
mkdir -p new/deep && touch new/deep/x.ts
cp README.md docs/
cat docs/*.txt | sort > docs/all.txt
git log --oneline > docs/history.txt
echo "new line" >> README.md`
  const { lines, passing } = await judge(allowed, [workspace])
  expect(passing).toEqual(lines)
  const others = String.raw`
cp README.md folder/
cp README.md trap
cp $O/secret .
echo a > ../a
echo a > .git/config
echo a > config && git status
echo a > -o
rm README.md`
  expect((await judge(others, [workspace])).passing).toEqual([])
})

it('says of no file in the workspace that it lies outside', async () => {
  await using place = await openPlace()
  const { workspace, outside } = place
  const judge = (line: string) => findDoubt(line, { folder: workspace, roots: [workspace], editable: [] })
  expect(await judge('touch a')).toEqual({})
  expect(await judge(`touch ${outside}/a`)).toEqual({ outside: path.join(outside, 'a') })
})
