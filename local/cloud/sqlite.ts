import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

export type Value = string | number | null | Buffer
export type Row = Record<string, string | number | null>

/** A database that only its owner can read. A commit is on disk when it returns. */
export class Sqlite {
  readonly #db: Database.Database
  readonly #statements = new Map<string, Database.Statement<Value[]>>()
  readonly #afterCommit: (() => void)[] = []

  /** Without a file, the database is in memory. */
  constructor(file: { folder: string; name: string } | undefined, schema: string) {
    if (file) mkdirSync(file.folder, { recursive: true, mode: 0o700 })
    this.#db = new Database(file ? join(file.folder, file.name) : ':memory:')
    // Before the first write, since SQLite gives its log the same permissions as the database.
    if (file) chmodSync(this.#db.name, 0o600)
    // A sync client deletes rows that the server no longer has, so not even a power cut may lose a commit.
    this.#db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;')
    this.#db.transaction(() => this.#db.exec(schema))()
  }

  exec(statements: string) {
    this.#db.exec(statements)
  }

  run(sql: string, ...values: Value[]): number {
    return this.#statement(sql).run(...values).changes
  }

  get<Found = Row>(sql: string, ...values: Value[]): Found | undefined {
    return this.#statement(sql).get(...values) as Found | undefined
  }

  all<Found = Row>(sql: string, ...values: Value[]): Found[] {
    return this.#statement(sql).all(...values) as Found[]
  }

  /** Runs `work` completely or not at all; `onCommit` listeners are called after the commit. */
  transaction<Result>(work: () => Result): Result {
    const result = this.#db.transaction(work).immediate()
    for (const listener of this.#afterCommit) listener()
    return result
  }

  onCommit(listener: () => void) {
    this.#afterCommit.push(listener)
  }

  close() {
    this.#db.close()
  }

  #statement(sql: string) {
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = this.#db.prepare<Value[]>(sql)
      this.#statements.set(sql, statement)
    }
    return statement
  }
}
