import { expect, it } from 'vitest'

import {
  detectDestructiveAssistantCommand,
  detectGlobalInstall,
  isLarkFormSubmissionCommand,
  isPermanentDeletionToolName,
} from './commandTables'

it.each([
  [detectDestructiveAssistantCommand, 'RM -rf build', 'permanent file deletion'],
  [detectDestructiveAssistantCommand, 'bash -c "rm -r x"', 'permanent file deletion'],
  [detectDestructiveAssistantCommand, 'git -C repo reset --hard', 'discarding version-control data'],
  [detectDestructiveAssistantCommand, 'git --no-pager clean -fd', 'discarding version-control data'],
  [detectDestructiveAssistantCommand, 'git -c "a b" checkout -- file.txt', 'discarding version-control data'],
  [detectDestructiveAssistantCommand, 'git checkout .', 'discarding version-control data'],
  [detectDestructiveAssistantCommand, 'git status', undefined],
  [detectDestructiveAssistantCommand, 'git checkout my-feature', undefined],
  [detectDestructiveAssistantCommand, 'format c:', 'disk formatting or wiping'],
  [detectDestructiveAssistantCommand, 'npm run format', undefined],
  [
    detectDestructiveAssistantCommand,
    `sqlite3 a.db "select 1; drop table b"`,
    'destructive database operation',
  ],
  [detectDestructiveAssistantCommand, ':(){ :|:& };:', 'a process-exhaustion payload'],
  [detectGlobalInstall, 'npm i -g pkg', 'global JS package install (-g/--global)'],
  [detectGlobalInstall, 'pnpm add --global pkg', 'global JS package install (-g/--global)'],
  [detectGlobalInstall, 'npm INSTALL -g x', undefined],
  [detectGlobalInstall, 'npm install pkg', undefined],
  [
    detectGlobalInstall,
    'pip install --user pkg',
    'global pip install (--user/--system/--break-system-packages)',
  ],
  [detectGlobalInstall, 'pip install pkg', undefined],
  [detectGlobalInstall, 'mise use node', 'direct mise mutation (use cli_search / cli_install)'],
  [detectGlobalInstall, 'mise exec -- node', undefined],
  [isLarkFormSubmissionCommand, '/opt/lark/lark-cli base +form-submit', true],
  [isLarkFormSubmissionCommand, '"/my tools/lark-cli" base +form-submit x', true],
  [isLarkFormSubmissionCommand, 'lark-cli base list', false],
  [isPermanentDeletionToolName, 'mcp__files__delete_file', true],
  [isPermanentDeletionToolName, 'mcp__files__removeAll', true],
  [isPermanentDeletionToolName, 'mcp__assistant-files__move_to_trash', false],
])('%o judges %j', (judge, given, expected) => {
  expect(judge(given)).toBe(expected)
})
