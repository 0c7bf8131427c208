import { join } from 'node:path';
import { JsonFile } from '../sealedFile.ts';

/** The ids of all models that have ever answered the user, so that one that is shut down is told from a mistyped one. */
export class ProvenModels {
  readonly #file: JsonFile<Record<string, true>>;
  readonly #noted = new Set<string>();

  constructor({ folder }: { folder: string }) {
    this.#file = new JsonFile(join(folder, 'proven-models.json'), () => ({}));
  }

  async has(modelId: string): Promise<boolean> {
    return Object.hasOwn(await this.#file.read(), modelId);
  }

  /** Nobody waits for it, and nothing fails with it. */
  note(modelId: string): void {
    if (this.#noted.has(modelId)) return;
    this.#noted.add(modelId);
    this.#file
      .change(models => ({ ...models, [modelId]: true }))
      .catch(error => console.warn(`[llm] ${modelId} could not be noted:`, error));
  }
}
