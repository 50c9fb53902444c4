/* What a model agrees to. English whatever the language of the page: agencies read it. */

export const RELEASE_TITLE = 'MODEL RELEASE';

export const RELEASE_CLAUSES: readonly string[] = [
  'For Consideration, which I confirm I have received, I permit the Creator and the Assigns to use, license and sublicense the Content in any Media, worldwide and without limit in time, for any lawful purpose that is not pornographic or defamatory. This includes advertising, promotion, packaging and editorial use, and the training, testing and development of machine-learning and artificial-intelligence models. The Content may be cropped, altered and combined with other images, text and sound.',
  'I understand that Biometric Data may be derived from the Content. I consent to the Creator and the Assigns collecting, storing, using and disclosing it for the purposes of this release and, as far as the law allows, I waive my rights and claims in respect of it.',
  'All rights in the Content belong to the Creator and the Assigns. I have no right to inspect or approve it or its use, I am owed no further payment, and I will make no claim against them for any use that this release permits.',
  'This release is irrevocable and binds my heirs and legal successors. It is governed by the law of the country and, where applicable, the state or province in which the shoot took place. If a part of it cannot be enforced, the rest remains in force.',
  'The Creator is a data controller whose contact information has been provided to me. The personal details on this form will not be published. They may be kept and shared with the Assigns, also in countries with other data protection laws, where that is needed to license the Content, to prove this release or to defend legal claims. The Content itself, with the descriptive information I volunteer, may be published worldwide.',
  'Where I volunteer Special Category Data, I expressly consent to its use to describe the Content and to make it searchable. I may withdraw this consent at any time by writing to the Creator. A withdrawal does not affect earlier use, licences already granted or the rest of this release.',
  'I confirm that I am at least 18 years old, or of full age where that is higher, and have the legal capacity to sign this release, or that my guardian signs it for me. I have read it and understand it.',
  'This release and the personal details in it will be stored for as long as the Content is licensed or used, and afterwards for as long as legal claims relating to it can be brought.',
];

export const RELEASE_DEFINITIONS: readonly { term: string; meaning: string }[] = [
  {
    term: 'Assigns',
    meaning:
      'means everyone to whom the Creator transfers or licenses rights under this release, including agencies, their distributors and their customers.',
  },
  {
    term: 'Biometric Data',
    meaning:
      'means measurements of my face, body or voice, such as face geometry, by which I can be identified.',
  },
  {
    term: 'Consideration',
    meaning: 'means the payment or other thing of value given to me for this release.',
  },
  {
    term: 'Content',
    meaning: 'means all photographs, footage and recordings made of me at the shoot described on this form.',
  },
  {
    term: 'Creator',
    meaning: 'means the photographer, filmmaker or other maker of the Content named on this form.',
  },
  {
    term: 'Media',
    meaning: 'means all media, including print, film, broadcast and digital, whether known now or later.',
  },
  {
    term: 'Special Category Data',
    meaning:
      'means personal data that the law specially protects, such as racial or ethnic origin, health, beliefs or sexual orientation.',
  },
];

export const GUARDIAN_FOOTNOTE =
  '* If the model is a minor or lacks legal capacity, the person signing warrants that they are the model’s parent or legal guardian, are entitled to give this release on the model’s behalf, and agree to all its terms. A guardian gives their own contact details above and their name below.';
