import { postgresPrograms, randomText, seededRandom, startPostgres } from '@zelmora/basics/test-support'
import Database from 'better-sqlite3'
import pg from 'pg'
import { expect, test } from 'vitest'
import { sqlStatementCount } from './lexer.ts'

// No text may hide a statement from the lexer that a server finds and runs. A text that once did is a case of its own
// in the lexer's other tests.

const SHARED = [
  "'",
  "'",
  "'",
  "'",
  '"',
  '--',
  '--',
  '/*',
  '/* /*',
  '*/',
  '*/',
  '\n',
  '\n',
  '\r',
  ' ',
  'a',
  'é',
  "'\\''",
]

/** A text with a beginning that may or may not end before the second statement begins. */
function randomSql(random: (limit: number) => number, pieces: readonly string[]): string {
  const start = ['SELECT ', 'SELECT 1 ', 'SELECT 1 AS a'][random(3)]
  return `${start}${randomText(random, pieces, random(7))};SELECT 2 ${randomText(random, pieces, random(3))}`
}

test('SQLite runs no statement that is not counted', () => {
  let ran: string[] = []
  const database = new Database(':memory:', { verbose: (sql) => ran.push(String(sql)) })
  const pieces = [...SHARED, '`', '[', ']', '$a', ':a', '\u2028']
  const random = seededRandom(1)
  let several = 0
  for (let round = 0; round < 30_000; round += 1) {
    const sql = randomSql(random, pieces)
    ran = []
    try {
      database.exec(sql)
    } catch {
      // Statements that ran before the fault count, too.
    }
    if (ran.length > 1) several += 1
    if (ran.length > sqlStatementCount(sql, 'sqlite')) expect.fail(`Hidden in ${JSON.stringify(sql)}`)
  }
  database.close()
  expect(several).toBeGreaterThan(1000)
})

test('PostgreSQL runs no statement that is not counted', async ({ skip, onTestFinished }) => {
  if (!postgresPrograms() && process.env.CI !== 'true') skip('no PostgreSQL server is installed')
  const server = await startPostgres()
  onTestFinished(server.stop)
  const client = new pg.Client(server.connection)
  onTestFinished(() => client.end())
  await client.connect()
  const pieces = [...SHARED, "E'", "E'a'", '$$', '$$', '$é$', '$é$', '$a$', '$']
  const random = seededRandom(1)
  let several = 0
  for (let round = 0; round < 30_000; round += 1) {
    const sql = randomSql(random, pieces)
    const ran = await client.query(sql).then(
      // Several statements give a list of results; an empty one has no command.
      (result) => [result].flat().filter(({ command }) => command).length,
      () => 0,
    )
    if (ran > 1) several += 1
    if (ran > sqlStatementCount(sql, 'postgres')) expect.fail(`Hidden in ${JSON.stringify(sql)}`)
  }
  expect(several).toBeGreaterThan(500)
})
