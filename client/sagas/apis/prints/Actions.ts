import { reportTypes } from 'shared/cs/entries';
import { PrintsApi } from '#sagas/apis/prints/PrintsApi';

/** The search source of what is done and not printed, out of the same list. */
export class Actions extends PrintsApi {
  override readonly classId = 'action';

  override checkItemType(type: number | undefined): boolean {
    return type === reportTypes.akcia;
  }
}
