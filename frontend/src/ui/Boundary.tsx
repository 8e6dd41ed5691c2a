import { Component, type ReactNode } from "react";

interface Props {
  /** The data that the children show. If it changes after an error, the children are rendered again. */
  of?: unknown;
  /** Shown instead of the children if they can't be rendered. */
  instead: ReactNode;
  children: ReactNode;
}

/** Catches the errors that its children throw during rendering, so that the rest of the page stays. */
export class Boundary extends Component<Props, { of: unknown; failed: boolean }> {
  override state = { of: this.props.of, failed: false };

  static getDerivedStateFromProps = ({ of }: Props, state: { of: unknown }) =>
    of === state.of ? null : { of, failed: false };
  static getDerivedStateFromError = () => ({ failed: true });

  override render() {
    return this.state.failed ? this.props.instead : this.props.children;
  }
}
