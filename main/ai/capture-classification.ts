import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import {
  captureInput,
  readCaptureClassification,
  readCaptureClassificationInput,
  readCaptureDraft,
} from '#shared/ai/capture.ts'
import { refusal } from '#shared/language/refusal.ts'
import type {
  CaptureClassification,
  CaptureClassificationOffer,
  CaptureDestination,
  CaptureDraft,
} from '#shared/records/ai.ts'
import { type Held, type OfferDeps, Offers, whilePending } from './offers.ts'
import { requestUsage, requireSignedIn } from './request.ts'

const PATH = '/ai/capture-classification'

/** Asks the server, once the user has agreed, which vesk or section fits a line typed in the quick-add window. */
export class DesktopCaptureClassification {
  private readonly deps: OfferDeps
  private readonly offers: Offers<CaptureClassificationOffer>
  private firstOwner: string | undefined

  constructor(deps: OfferDeps) {
    this.deps = deps
    this.offers = new Offers(deps)
  }

  /** Shows what would be sent and what it would cost. Nothing leaves the device yet. */
  async prepare(given: CaptureDraft): Promise<CaptureClassificationOffer> {
    const draft = readCaptureDraft(given)
    const owner = this.owner()
    const destinations = await this.destinations(draft.kind)
    if (destinations.length === 0) throw refusal('createAVeskFirst')
    const input = readCaptureClassificationInput({ ...draft, destinations })
    const usage = await requestUsage(this.deps, PATH)
    this.owner()

    this.offers.dropStale(owner)
    if (this.offers.full) throw refusal('closeAnExistingVeskSuggestionFirst')
    const offer = { ...input, id: randomUUID(), usage }
    this.offers.hold(offer.id, owner, offer)
    try {
      await this.current(offer.id)
    } catch (error) {
      this.offers.drop(offer.id)
      throw error
    }
    return offer
  }

  async suggest(id: string): Promise<CaptureClassification> {
    const offer = await this.current(id)
    if (offer.pending) throw refusal('aVeskSuggestionIsInProgress')
    return whilePending(offer, async () => {
      const request = { id, quote: offer.usage.quote, input: captureInput(offer) }
      const answer = await this.offers.send(offer, PATH, request, async () => {
        if ((await this.current(id)) !== offer) throw refusal('requestANewSuggestion')
      })
      return readCaptureClassification(answer, offer.destinations)
    })
  }

  async release(id: string): Promise<void> {
    this.offers.drop(id)
  }

  /** Refuses an offer that may no longer be sent, or whose destinations have changed. */
  private async current(id: string): Promise<Held<CaptureClassificationOffer>> {
    const offer = this.offers.live(id, this.owner())
    if (!offer) throw refusal('reviewTheInputAndVeskListAgain')
    const destinations = await this.destinations(offer.kind)
    const same =
      this.owner() === offer.owner &&
      this.offers.get(offer.id) === offer &&
      isDeepStrictEqual(destinations, offer.destinations)
    if (!same) throw refusal('theVeskOrSectionsChangedRequestANewSuggestion')
    return offer
  }

  /** Each vesk; for a task, followed by its sections. */
  private destinations(kind: CaptureDraft['kind']): Promise<CaptureDestination[]> {
    return this.deps.db.getAll<CaptureDestination>(
      `SELECT id AS workspaceId, name AS workspaceName, NULL AS sectionId, NULL AS sectionName
         FROM workspaces
        WHERE deleted_at IS NULL
       UNION ALL
       SELECT vesk.id, vesk.name, section.id, section.name
         FROM task_sections AS section JOIN workspaces AS vesk ON vesk.id = section.workspace_id
        WHERE ? = 'task' AND section.deleted_at IS NULL AND vesk.deleted_at IS NULL
       ORDER BY workspaceId, sectionId`,
      [kind],
    )
  }

  /** The id of the signed-in user; refuses any user but the first, to whom the profile belongs. */
  private owner(): string {
    const user = requireSignedIn(this.deps)
    this.firstOwner ??= user
    if (user !== this.firstOwner) throw refusal('theAccountHasChanged')
    return user
  }
}
