import { globSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/** The only account's database in an app's data folder. */
export const databaseOf = (userData: string): string =>
  globSync(join(userData, 'profiles/*/*/orvanel.sqlite'))[0]!

/** Makes every write to the given tables fail, as on a full disk. Returns the function that undoes this. */
export function fill(userData: string, ...tables: string[]): () => void {
  const file = databaseOf(userData)
  const run = (statement: (table: string, write: string) => string) => {
    const db = new Database(file)
    for (const table of tables) {
      for (const write of ['INSERT', 'UPDATE']) db.exec(statement(table, write))
    }
    db.close()
  }
  run(
    (table, write) => `CREATE TRIGGER full_${table}_${write} BEFORE ${write} ON ${table}
      BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`,
  )
  return () => run((table, write) => `DROP TRIGGER full_${table}_${write}`)
}
