import type { SupabaseClient } from '@supabase/supabase-js'
import { refusal } from '#shared/language/refusal.ts'

export interface ImageRow {
  id: string
  deleted_at: string | null
}

/** Whether the server has a vesk or a picture, and whether it was deleted there. */
export async function imageRow(
  client: SupabaseClient,
  table: 'workspaces' | 'images',
  id: string,
  signal: AbortSignal,
): Promise<ImageRow | null> {
  const { data, error } = await client
    .from(table)
    .select('id,deleted_at')
    .eq('id', id)
    .limit(1)
    .abortSignal(signal)
    .maybeSingle()
    .retry(false) // offline, the client would make the user wait through seven seconds of retries
  if (error) throw refusal('imageSync')
  return data
}

export async function downloadImage(
  client: SupabaseClient,
  path: string,
  signal: AbortSignal,
): Promise<Uint8Array> {
  const { data, error } = await client.storage.from('images').download(path, undefined, { signal })
  if (error || !data) throw refusal('imageDownload')
  return new Uint8Array(await data.arrayBuffer())
}
