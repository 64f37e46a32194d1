import type { StoredDocument } from 'pouchdb-core';
import { TEMPLATES, WAITING_ROOM } from '#replication/access';
import type { ReplicationStore } from '#replication/store';

const rowsBy = (member: string, value: string) => `function (doc) { if (doc.${member}) emit(doc.${member}, ${value}); }`;

// Clients that look documents up by a view find it in their replica. This server itself runs none of this text.
const DESIGNS: Readonly<Record<string, readonly StoredDocument[]>> = {
  [TEMPLATES]: [
    {
      _id: '_design/template',
      views: {
        byTitle: { map: rowsBy('title', 'doc') },
        bySource: { map: rowsBy('source', 'doc') },
        byShortcut: { map: rowsBy('shortcut', 'doc') },
      },
    },
  ],
  [WAITING_ROOM]: [
    { _id: '_design/stack', views: { byStackId: { map: rowsBy('stackId', 'null') }, byPatientId: { map: rowsBy('patientId', 'null') } } },
  ],
};

/** Writes the design documents that are missing or were changed by an update of the server. */
export async function seedDesigns(store: ReplicationStore): Promise<void> {
  for (const [name, designs] of Object.entries(DESIGNS))
    for (const design of designs) {
      const db = store.open(name);
      const stored = await db.get(design._id).catch((error: { status?: number }) => {
        if (error.status === 404) return undefined;
        throw error;
      });
      if (JSON.stringify(stored?.views) !== JSON.stringify(design.views))
        await db.put({ ...design, ...(stored?._rev && { _rev: stored._rev }) });
    }
}
