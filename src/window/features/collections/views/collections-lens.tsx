import { CollectionShelves } from './collection-shelves.tsx'

export default function CollectionsLens() {
  return <CollectionShelves where="collections" />
}
