import type { BrainstormBoard, BrainstormCardInput, BrainstormCardType } from '#shared/brainstorm/index.ts'
import { getRuntime } from '../context/runtime-context.ts'
import { noteRecords } from '../note-files/note-records.ts'
import type { FsDriver } from '../runtime/files.ts'
import { trackEvent, type EventProperties, type TrackEvent } from '../telemetry/track-event.ts'
import { appStore } from '../workspace/app-store.ts'
import { findNote } from '../workspace/note-list.ts'
import { brainstormBoardFile, type BoardCreation, type CardsAdded } from './map-file.ts'

interface BrainstormControllerOptions {
  fs: FsDriver
  getVaultPath(): string | null
  track?: TrackEvent
}

/** New boards show at once, before the watcher finds their files. */
function ensureNoteRecord(path: string): void {
  const { notes, addNote } = appStore.getState()
  if (!findNote(notes, path)) addNote(noteRecords.fromPath(path))
}

/**
 * Creates, opens and extends boards, and reports how they are used. `source` names the place where the user did it. An
 * open board is changed and saved through its document.
 */
export function createBrainstormController({ fs, getVaultPath, track = trackEvent }: BrainstormControllerOptions) {
  const report = (event: string, properties: EventProperties) => void track(event, properties)

  function created(result: BoardCreation, source: string): BoardCreation {
    if (!result.success) return result
    ensureNoteRecord(result.path)
    if (result.created) report('brainstorm_board_created', { source })
    return result
  }

  const controller = {
    getDefaultBoardInfo: () => brainstormBoardFile.defaultBoardInfo(fs, getVaultPath()),
    ensureDefaultBoard: async (source: string, cards: readonly BrainstormCardInput[] = []) =>
      created(await brainstormBoardFile.createDefault(fs, getVaultPath(), cards), source),
    create: async (name?: string, source = 'manual', cards: readonly BrainstormCardInput[] = []) =>
      created(await brainstormBoardFile.create(fs, getVaultPath(), name, cards), source),
    read: (path: string) => brainstormBoardFile.read(fs, path, getVaultPath()),
    async readAll(paths: string[]): Promise<BrainstormBoard[]> {
      const vaultPath = getVaultPath()
      const texts = paths.length ? await fs.readFiles(paths) : []
      return paths.map((_, at) => brainstormBoardFile.parse(texts[at] ?? '', vaultPath).board)
    },

    /** Adds cards to the home board, and creates this board if there is none. */
    async addCardsToDefault(
      cards: readonly BrainstormCardInput[],
      source: string,
    ): Promise<CardsAdded & { path?: string }> {
      const home = await controller.ensureDefaultBoard(source)
      if (!home.success) return home
      const { path } = home
      const added = await brainstormBoardFile.addNodes(path, cards, getVaultPath())
      if (added.success) for (const { type } of cards) controller.cardAdded(type, source)
      return { ...added, path }
    },
    addCardToDefault: (card: BrainstormCardInput, source: string) => controller.addCardsToDefault([card], source),

    openBoard(path: string, source = 'manual'): void {
      ensureNoteRecord(path)
      appStore.getState().openNote(path, true)
      report('brainstorm_board_opened', { source })
    },
    saved: ({ nodes, edges }: BrainstormBoard) =>
      report('brainstorm_saved', { node_count: nodes.length, edge_count: edges.length }),
    cardAdded: (type: BrainstormCardType, source: string) =>
      report('brainstorm_card_added', { card_type: type, source }),
    cardOpened: (type: BrainstormCardType) => report('brainstorm_card_opened', { card_type: type }),
    edgeCreated: (source: BrainstormCardType, target: BrainstormCardType) =>
      report('brainstorm_edge_created', { source_card_type: source, target_card_type: target }),
  }
  return controller
}

export const brainstormController = createBrainstormController({
  fs: getRuntime().adapters.fs,
  getVaultPath: () => appStore.getState().vaultPath,
})
