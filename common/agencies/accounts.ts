/** The answer of every test of an agency's login. It is sent with status 200 also when the login fails. */
export interface LoginTestAnswer {
  success: boolean;
  error?: string;
  /** Where the page has words of its own for the failure. */
  code?: string;
  params?: Record<string, string>;
  /** Shutterstock only, whose one login opens both its file server and its portal. */
  outcome?: 'session-ready' | 'wrong-credentials' | 'portal-failed';
}
