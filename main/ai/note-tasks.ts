import { randomUUID } from 'node:crypto'
import { SqliteKvRepo } from '#main/database/kv.ts'
import { SqliteItemRepo } from '#main/items/item-repository.ts'
import type { ItemService } from '#main/items/item-service.ts'
import { type NoteRange, noteRange } from '#main/items/note-range.ts'
import {
  NOTE_TASK_CHANGED,
  noteCandidates,
  noteRevision,
  noteTaskInput,
  noteTaskRequest,
  readNoteTaskInput,
  revisionOfNote,
} from '#shared/ai/note-tasks.ts'
import { copyReader } from '#shared/body/copy-range.ts'
import { sha256Hex } from '#shared/body/hash.ts'
import { refusal } from '#shared/language/refusal.ts'
import type {
  AiUsage,
  NotePassage,
  NoteTaskCandidate,
  NoteTaskChoice,
  NoteTaskOffer,
} from '#shared/records/ai.ts'
import type { Item } from '#shared/records/item.ts'
import { hasKeys, isUuid } from '#shared/records/reading.ts'
import { readChoices, readChosen } from './note-task-input.ts'
import { type Held, type OfferDeps, Offers, whilePending } from './offers.ts'
import { requestUsage } from './request.ts'

const PATH = '/ai/note-tasks'
const RECEIPT = 'note-task-batch:'

export interface NoteTasksDeps extends OfferDeps {
  items: Pick<ItemService, 'extract'>
}

interface Offer {
  context: NoteTaskOffer
  /** The paid request, once its price has been requested. */
  ai?: { id: string; quote: string }
}

/** The tasks created from an offer, so that a repeated `apply` creates no more. */
interface Receipt {
  fingerprint: string
  ids: string[]
}

/** Creates tasks from passages of a note. Only `suggest` sends the note; everything else works offline. */
export class DesktopNoteTasks {
  private readonly deps: NoteTasksDeps
  private readonly repo: SqliteItemRepo
  private readonly kv: SqliteKvRepo
  private readonly offers: Offers<Offer>
  private firstOwner: string | undefined

  constructor(deps: NoteTasksDeps) {
    this.deps = deps
    this.repo = new SqliteItemRepo(deps.db)
    this.kv = new SqliteKvRepo(deps.db)
    this.offers = new Offers(deps)
  }

  /** Splits the note, or a range of it, into sentences. */
  async prepare(noteId: string, range: NoteRange | null): Promise<NoteTaskOffer> {
    if (!isUuid(noteId) || (range !== null && !hasKeys(range, ['start', 'end']))) {
      throw refusal('checkTheNoteSelection')
    }
    const owner = this.owner()
    const context = await this.deps.db.transaction(async () => {
      const note = await this.repo.get(noteId)
      if (note?.kind !== 'note') throw refusal('couldNotFindTheSourceNote')
      return offerOf(note, range, await this.repo.listExtractedFrom(noteId))
    })
    this.owner()

    this.offers.dropStale(owner)
    if (this.offers.full) throw refusal('finishTheOpenTaskExtractionDraftsFirst')
    this.offers.hold(context.id, owner, { context })
    return context
  }

  /** The price of a suggestion, with the id for requesting it. */
  async quote(id: string): Promise<{ id: string; usage: AiUsage }> {
    const offer = this.offer(id)
    if (offer.pending) throw refusal('findingAICandidates')
    await this.current(offer)
    noteTaskRequest(readNoteTaskInput(noteTaskInput(offer.context)))
    const usage = await requestUsage(this.deps, PATH)
    await this.current(offer)
    if (offer.pending) throw refusal('findingAICandidates')
    offer.ai = { id: randomUUID(), quote: usage.quote }
    return { id: offer.ai.id, usage }
  }

  /** Answers the indexes of the chosen passages among the offer's candidates. */
  async suggest(id: string, offerId: string): Promise<number[]> {
    const offer = this.offer(id)
    const { ai, context } = offer
    if (!ai || ai.id !== offerId || offer.pending) throw refusal('reviewTheNoteAndCreditsAgain')
    const check = async () => {
      if (this.offers.get(id) !== offer || offer.ai !== ai) throw refusal('reviewTheNoteToSendAgain')
      await this.current(offer)
    }
    return whilePending(offer, async () => {
      await check()
      const request = { ...ai, input: noteTaskInput(context) }
      const answer = await this.offers.send(offer, PATH, request, check)
      const chosen = readChosen(answer, context)
      // The answer is paid for, and useful only while tasks can still be added.
      this.offers.renew(offer)
      return chosen
    })
  }

  /** Creates all of the chosen tasks or none, and answers their ids. */
  async apply(id: string, given: NoteTaskChoice[]): Promise<string[]> {
    if (!isUuid(id)) throw refusal('checkTheTasksToAdd')
    const choices = readChoices(given)
    const fingerprint = sha256Hex(JSON.stringify(choices))
    this.owner()
    return this.deps.db.transaction(async () => {
      this.owner()
      const stored = await this.kv.get(RECEIPT + id)
      if (stored !== null) {
        const receipt: Receipt = JSON.parse(stored)
        if (receipt.fingerprint !== fingerprint) throw refusal('thisRequestDiffersFromTheOneAlreadyAdded')
        return receipt.ids
      }
      const ids = await this.create(this.offer(id), choices)
      this.owner()
      await this.kv.set(RECEIPT + id, JSON.stringify({ fingerprint, ids } satisfies Receipt))
      return ids
    })
  }

  async release(id: string): Promise<void> {
    const offer = this.offers.get(id)
    if (offer && offer.owner === this.owner()) this.offers.drop(id)
  }

  private async create(offer: Held<Offer>, choices: NoteTaskChoice[]): Promise<string[]> {
    const { offset, body } = offer.context
    const note = await this.current(offer)
    const existing = await this.repo.listExtractedFrom(note.id)
    const ids: string[] = []
    for (const choice of choices) {
      const { start, end, text } = noteRange(note.body ?? '', choice)
      if (start < offset || end > offset + body.length) throw refusal('choosePassagesWithinTheReviewedText')
      if (!choice.separate && existing.some(({ noteOrigin }) => noteOrigin?.quote === text)) {
        throw refusal('aTaskAlreadyExistsForThisPassageConfirmWhether')
      }
      ids.push((await this.deps.items.extract(note.id, note, { start, end }, choice.title)).id)
    }
    return ids
  }

  private offer(id: string): Held<Offer> {
    const offer = this.offers.live(id, this.owner())
    if (!offer) throw refusal('keepYourDraftTitlesAndCheckTheNoteSelection')
    return offer
  }

  /** The offer's note; refuses if it has changed since. */
  private async current({ context }: Offer): Promise<Item> {
    const note = await this.repo.get(context.noteId)
    this.owner()
    if (!note || revisionOfNote(note) !== context.revision) throw refusal(NOTE_TASK_CHANGED)
    return note
  }

  /** Refuses while the account is being switched, and for any user but the first. */
  private owner(): string {
    const status = this.deps.account()?.status()
    if (status && status.phase !== 'idle') throw refusal('finishSwitchingAccountsFirst')
    const owner = status?.user?.id ?? 'local'
    this.firstOwner ??= owner
    if (owner !== this.firstOwner) throw refusal('theAccountHasChanged')
    return owner
  }
}

function offerOf(note: Item, range: NoteRange | null, tasks: Item[]): NoteTaskOffer {
  const body = note.body ?? ''
  const offered = noteRange(body, range ?? { start: 0, end: body.length })
  const sentences = noteCandidates(offered.text)
  if (sentences.length === 0) throw refusal('selectTextToExtract')

  const bodyRevision = noteRevision(body)
  const plainText = copyReader(body)
  const candidate = ({ start, end, text }: NotePassage): NoteTaskCandidate => ({
    start,
    end,
    text,
    plain: plainText(start, end).trim() || text,
    existing: tasks.flatMap(({ id, title, noteOrigin: origin }) =>
      origin?.quote === text
        ? { id, title, exact: origin.bodyRevision === bodyRevision && origin.start === start }
        : [],
    ),
  })
  const offset = offered.start
  return {
    id: randomUUID(),
    noteId: note.id,
    title: note.title,
    body: offered.text,
    offset,
    revision: revisionOfNote(note),
    selection: range && candidate(offered),
    candidates: sentences.map(({ start, end, text }) =>
      candidate({ start: start + offset, end: end + offset, text }),
    ),
  }
}
