export type SqlValue = string | number | null

/** The interface through which repositories and services use a database, whatever its driver. */
export interface Queryable {
  execute(sql: string, params?: readonly SqlValue[]): Promise<void>
  getAll<Row = Record<string, SqlValue>>(sql: string, params?: readonly SqlValue[]): Promise<Row[]>
  getOptional<Row = Record<string, SqlValue>>(sql: string, params?: readonly SqlValue[]): Promise<Row | null>
  executeScript(sql: string): Promise<void>
  /** Runs `work` as one transaction; a call made by the work of a running transaction joins it. */
  transaction<Result>(work: () => Promise<Result>): Promise<Result>
  close(): Promise<void>
}

export type Transaction = Queryable['transaction']
