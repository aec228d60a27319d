import { expect, test } from 'vitest'
import { splitStatements } from './split-statements.ts'

test.each([
  ['two statements', 'SELECT 1; SELECT 2', ['SELECT 1', 'SELECT 2']],
  [
    'semicolons in quotes',
    `SELECT 'a;''b;', "c;", \`d;\`; SELECT 2`,
    [`SELECT 'a;''b;', "c;", \`d;\``, 'SELECT 2'],
  ],
  ['comments', "SELECT 1 -- it's; over\n + 2; -- done", ['SELECT 1 \n + 2']],
  [
    'a trigger',
    'CREATE TRIGGER t AFTER INSERT ON a BEGIN SELECT case when 1 then 2 end; DELETE FROM b; END; SELECT 2',
    [
      'CREATE TRIGGER t AFTER INSERT ON a BEGIN SELECT case when 1 then 2 end; DELETE FROM b; END',
      'SELECT 2',
    ],
  ],
  [
    'words that hold a keyword',
    'SELECT ended_at, begin_at, $case; SELECT 2',
    ['SELECT ended_at, begin_at, $case', 'SELECT 2'],
  ],
  ['an END that closes nothing', 'END; BEGIN; SELECT 1; END', ['END', 'BEGIN; SELECT 1; END']],
  ['nothing to run', ' ;; -- nothing\n ; ', []],
])('%s', (_, script, statements) => {
  expect(splitStatements(script)).toEqual(statements)
})
