/** A text by its key, worded when it is shown. */
export interface Wording {
  key: string;
  values?: Record<string, unknown>;
}

/** What the screen asks before it goes on. */
export interface Question {
  title: Wording;
  description?: Wording | Wording[];
  confirm: Wording;
  destructive?: boolean;
  onConfirm: () => void;
  onCancel?: () => void;
}
