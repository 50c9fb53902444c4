/*
 * Shows the question held in the screen state as a confirm dialog. Both buttons hand their answer
 * to answerQuestion; the dialog keeps nothing of its own but the wording last asked.
 */
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import type { Wording } from '../state/question-types';
import { answerQuestion } from '../state/questions';
import { useScreen } from '../state/screen-state';

/** Asks whatever the screen's actions want to know before they go on. */
export function QuestionDialog(): ReactElement | null {
  const { t } = useTranslation(['workspace', 'common']);
  const question = useScreen('question');
  // The words stay while the dialog closes.
  const [asked, setAsked] = useState(question);
  // Setting state during render makes React render again at once, so a new question does not first
  // paint with the words of the one before.
  if (question && question !== asked) setAsked(question);
  if (!asked) return null;

  const word = ({ key, values }: Wording) => t(key, values ?? {});
  // One wording, a list of them or none are all allowed: the parts are joined with a blank line
  // between them, and none gives an empty text.
  const { title, description = [], confirm, destructive } = asked;
  return (
    <ConfirmDialog
      open={question !== null}
      title={word(title)}
      description={[description].flat().map(word).join('\n\n')}
      confirmLabel={word(confirm)}
      cancelLabel={t('common:button.cancel')}
      variant={destructive ? 'destructive' : 'default'}
      onConfirm={() => answerQuestion(true)}
      onCancel={() => answerQuestion(false)}
    />
  );
}
