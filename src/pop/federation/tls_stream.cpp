/*
 * Runs TLS over a non-blocking TCP socket, with OpenSSL doing its input and output through a
 * custom BIO that calls the socket's own read and write. Establishing a stream builds a session on
 * the heap, configures a context for its role, and repeats the handshake step until it succeeds,
 * fails or reaches the deadline. During the handshake, a callback compares the peer's certificate
 * with the pinned ones and stores the match, without which no stream is returned. Afterwards,
 * reads and writes go straight to OpenSSL, and its results are translated into the same error
 * kinds that the socket uses.
 */
#include "pop/federation/tls_stream.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include <algorithm>

#include "pop/federation/openssl_owner.h"

namespace quillomar::pop {
namespace {

using base::IoError;
using base::IoErrorKind;

/// Server name for TLS. Relays send it, but don't check it: only the certificate identifies a relay.
constexpr const char* kServerName = "tunnel.quillomar.internal";

constexpr const char* kTls13Ciphers =
    "TLS_AES_256_GCM_SHA384:TLS_AES_128_GCM_SHA256:TLS_CHACHA20_POLY1305_SHA256";
constexpr const char* kTls12Ciphers =
    "ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-ECDSA-CHACHA20-POLY1305:"
    "ECDHE-RSA-AES256-GCM-SHA384:ECDHE-RSA-AES128-GCM-SHA256:ECDHE-RSA-CHACHA20-POLY1305";
constexpr const char* kGroups = "X25519:P-256:P-384";
constexpr const char* kSignatures =
    "ecdsa_secp384r1_sha384:ecdsa_secp256r1_sha256:ed25519:rsa_pss_rsae_sha512:rsa_pss_rsae_sha384:"
    "rsa_pss_rsae_sha256:rsa_pkcs1_sha512:rsa_pkcs1_sha384:rsa_pkcs1_sha256";

/// Each name is preceded by its length. The preferred protocol comes first.
constexpr unsigned char kProtocols[] = "\x07zqfed/2\x07zqfed/1";
// Leaves out the literal's terminating zero: two entries of 1 + 7 bytes give 16, while sizeof
// gives 17.
constexpr unsigned kProtocolsLen = sizeof kProtocols - 1;
constexpr std::string_view kHomeStatusProtocol = "zqfed/2";

// OpenSSL's own socket functions would raise SIGPIPE if the peer has closed the connection.
int read_socket(BIO* bio, char* out, int length) {
    // A retry flag left from an earlier call would make a real failure look like WouldBlock.
    BIO_clear_retry_flags(bio);
    const auto& socket = *static_cast<const base::TcpStream*>(BIO_get_data(bio));
    auto count = socket.try_read({reinterpret_cast<std::uint8_t*>(out), static_cast<std::size_t>(length)});
    if (count) return static_cast<int>(*count);
    // The flag is what turns the -1 below into SSL_ERROR_WANT_READ. Without it, OpenSSL reports
    // SSL_ERROR_SYSCALL.
    if (count.error().kind() == IoErrorKind::WouldBlock) BIO_set_retry_read(bio);
    return -1;
}
int write_socket(BIO* bio, const char* bytes, int length) {
    BIO_clear_retry_flags(bio);
    const auto& socket = *static_cast<const base::TcpStream*>(BIO_get_data(bio));
    auto count = socket.try_write(bytes_of({bytes, static_cast<std::size_t>(length)}));
    if (count) return static_cast<int>(*count);
    if (count.error().kind() == IoErrorKind::WouldBlock) BIO_set_retry_write(bio);
    return -1;
}
// OpenSSL flushes the BIO during the handshake and takes 0 as failure. Nothing is buffered here,
// so a flush has no work to do; other commands are answered with 0, meaning unsupported.
long control_socket(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

// The method table is made once, on first use, and shared by all connections. The BIO only borrows
// the socket, which therefore has to stay at the same address for as long as the BIO is used.
BIO* socket_bio(const base::TcpStream& socket) {
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "relay socket");
        BIO_meth_set_read(made, read_socket);
        BIO_meth_set_write(made, write_socket);
        BIO_meth_set_ctrl(made, control_socket);
        return made;
    }();
    BIO* bio = BIO_new(method);
    BIO_set_data(bio, const_cast<base::TcpStream*>(&socket));
    // OpenSSL refuses to read from or write to a BIO that isn't marked as initialized.
    BIO_set_init(bio, 1);
    return bio;
}

int choose_protocol(SSL*, const unsigned char** chosen, unsigned char* chosen_len,
                    const unsigned char* offered, unsigned offered_len, void*) {
    // The own list is passed first, so its order decides. A peer that offers both gets zqfed/2;
    // one that offers only zqfed/1 gets that.
    int result = SSL_select_next_proto(const_cast<unsigned char**>(chosen), chosen_len, kProtocols,
                                       kProtocolsLen, offered, offered_len);
    // Without a common protocol, OpenSSL still fills in `chosen`, so the result has to be checked;
    // the handshake then ends with an alert.
    return result == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_ALERT_FATAL;
}

// The chain must not be empty and starts with the relay's own certificate, followed by its
// issuers. The private key is set last, because OpenSSL then compares it with the certificate
// already in place and refuses a key that doesn't belong to it.
bool present_identity(SSL_CTX* context, const TunnelIdentity& identity) {
    const auto& chain = identity.certificate_chain;
    auto own = parse_certificate(chain.front());
    if (!own || SSL_CTX_use_certificate(context, own.get()) != 1) return false;
    for (std::size_t i = 1; i < chain.size(); ++i) {
        auto issuer = parse_certificate(chain[i]);
        if (!issuer || SSL_CTX_add1_chain_cert(context, issuer.get()) != 1) return false;
    }
    return SSL_CTX_use_PrivateKey(context, identity.private_key.get()) == 1;
}

IoError tls_error() {
    // Peeking leaves the error in the thread's queue, so the callers below clear the queue before
    // each SSL operation.
    const char* reason = ERR_reason_error_string(ERR_peek_error());
    return IoError::custom(IoErrorKind::InvalidData, reason != nullptr ? reason : "tls failure");
}

}  // namespace

// Lives on the heap because the BIO and the certificate callback keep pointers into it, which
// moving a TlsStream must not change. `ssl` is declared last so that it is destroyed first, while
// the socket that its BIO uses still exists.
struct TlsStream::Session {
    base::TcpStream socket;
    TunnelRole role;
    std::span<const PinnedPeer> trusted;  ///< for the handshake
    std::optional<PinnedPeer> peer;
    Owner<SSL, SSL_free> ssl;

    std::expected<Owner<SSL_CTX, SSL_CTX_free>, IoError> configure(const TunnelIdentity& identity);
    static int check_certificate(X509_STORE_CTX* presented, void* self);
    Outcome<IoError> shake_hands(Instant deadline, const std::stop_token& stop);
    /// Returns the error for the result of an SSL call.
    IoError error_of(int result) const;
};

/// Replaces OpenSSL's checks of the certificate. OpenSSL still verifies that the peer has the private key.
int TlsStream::Session::check_certificate(X509_STORE_CTX* presented, void* self) {
    auto& session = *static_cast<Session*>(self);
    // A null pointer makes i2d_X509 allocate the buffer, which is why it is freed below.
    unsigned char* der = nullptr;
    const int length = i2d_X509(X509_STORE_CTX_get0_cert(presented), &der);
    if (length > 0) {
        const ByteView certificate(der, static_cast<std::size_t>(length));
        for (const PinnedPeer& pinned : session.trusted) {
            // The whole encoded certificate has to match byte for byte. The peer is copied, since
            // `trusted` is a view of the caller's list. If two entries have the same certificate,
            // the later one wins.
            if (std::ranges::equal(pinned.certificate, certificate)) session.peer = pinned;
        }
        OPENSSL_free(der);
    }
    // shake_hands() looks for this code to tell an unpinned certificate from other failures.
    if (!session.peer) X509_STORE_CTX_set_error(presented, X509_V_ERR_CERT_UNTRUSTED);
    return session.peer.has_value();
}

std::expected<Owner<SSL_CTX, SSL_CTX_free>, IoError> TlsStream::Session::configure(
    const TunnelIdentity& identity) {
    const bool accepting = role == TunnelRole::Accepting;
    Owner<SSL_CTX, SSL_CTX_free> owned(SSL_CTX_new(accepting ? TLS_server_method() : TLS_client_method()));
    SSL_CTX* context = owned.get();
    if (context == nullptr || !present_identity(context, identity)) return fail(tls_error());
    // SSL_CTX_set_alpn_protos returns 0 on success, unlike the other calls.
    const bool configured = SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION) == 1 &&
                            SSL_CTX_set_ciphersuites(context, kTls13Ciphers) == 1 &&
                            SSL_CTX_set_cipher_list(context, kTls12Ciphers) == 1 &&
                            SSL_CTX_set1_groups_list(context, kGroups) == 1 &&
                            SSL_CTX_set1_sigalgs_list(context, kSignatures) == 1 &&
                            SSL_CTX_set_alpn_protos(context, kProtocols, kProtocolsLen) == 0;
    if (!configured) return fail(tls_error());

    // Sessions are never resumed, as a resumed handshake would skip the certificate callback and
    // leave `peer` empty. TLS 1.3 needs the ticket count of 0 as well, because SSL_OP_NO_TICKET
    // alone still lets it send stateful tickets.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_options(context,
                        SSL_OP_NO_TICKET | SSL_OP_NO_RENEGOTIATION | SSL_OP_CIPHER_SERVER_PREFERENCE);
    SSL_CTX_set_num_tickets(context, 0);
    // One socket read may take in several records. Data can then wait inside OpenSSL while the
    // socket shows no input, so a reader should continue until WouldBlock before it polls.
    SSL_CTX_set_read_ahead(context, 1);
    // A write may succeed with only part of the bytes, and a repeated write may pass the same
    // bytes from another address, as happens when a queue moves its storage.
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    // Makes the accepting side request a certificate and fail if none is sent; in that case the
    // callback wouldn't run at all.
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    SSL_CTX_set_cert_verify_callback(context, check_certificate, this);
    if (accepting) SSL_CTX_set_alpn_select_cb(context, choose_protocol, nullptr);
    return owned;
}

Outcome<IoError> TlsStream::Session::shake_hands(Instant deadline, const std::stop_token& stop) {
    while (true) {
        // SSL_get_error also looks at the thread's error queue, where an old entry would be taken
        // for a failure of this call.
        ERR_clear_error();
        const int result = SSL_do_handshake(ssl.get());
        if (result == 1) return {};
        const IoError error = error_of(result);
        // Checked before the general error so that both roles report a rejected certificate with
        // their own message.
        if (SSL_get_verify_result(ssl.get()) == X509_V_ERR_CERT_UNTRUSTED) {
            return fail(IoError::fixed(IoErrorKind::PermissionDenied, role == TunnelRole::Accepting
                                                                          ? "client cert not pinned"
                                                                          : "server cert not pinned"));
        }
        if (error.kind() != IoErrorKind::WouldBlock) return fail(error);
        // Either direction can be the one that is blocked, whichever side's turn it is.
        const short awaited = SSL_want_write(ssl.get()) ? POLLOUT : POLLIN;
        TRY(bool ready, base::wait_until_ready(socket.fd(), awaited, deadline, stop));
        // The socket of a peer that sends single bytes is always ready, so the deadline is checked here, too.
        if (!ready || base::monotonic_now() >= deadline)
            return fail(IoError::fixed(IoErrorKind::TimedOut, "absolute deadline exceeded"));
    }
}

// Must be called right after the SSL call that gave `result`. WouldBlock covers both directions,
// UnexpectedEof means that the peer announced the end of the TLS stream, and a socket failure
// becomes ConnectionReset whatever its original kind was.
IoError TlsStream::Session::error_of(int result) const {
    switch (SSL_get_error(ssl.get(), result)) {
        case SSL_ERROR_WANT_READ:
        case SSL_ERROR_WANT_WRITE: return IoError::bare(IoErrorKind::WouldBlock);
        case SSL_ERROR_ZERO_RETURN: return IoError::bare(IoErrorKind::UnexpectedEof);
        case SSL_ERROR_SYSCALL: return IoError::bare(IoErrorKind::ConnectionReset);
        default: return tls_error();
    }
}

std::expected<TlsStream, IoError> TlsStream::establish(base::TcpStream socket, TunnelRole role,
                                                       const TunnelIdentity& identity,
                                                       std::span<const PinnedPeer> trusted, Instant deadline,
                                                       const std::stop_token& stop) {
    TRY_DO(socket.set_no_delay(true));
    auto session = std::make_unique<Session>(std::move(socket), role, trusted);
    TRY(auto context, session->configure(identity));
    // SSL_new takes its own reference to the context, so `context` may be released when this
    // function returns.
    session->ssl.reset(SSL_new(context.get()));
    SSL* ssl = session->ssl.get();
    if (ssl == nullptr) return fail(tls_error());
    BIO* bio = socket_bio(session->socket);
    // The same BIO serves both directions. OpenSSL takes over the single reference and frees it
    // with the SSL object.
    SSL_set_bio(ssl, bio, bio);
    if (role == TunnelRole::Accepting) {
        SSL_set_accept_state(ssl);
    } else {
        SSL_set_connect_state(ssl);
        SSL_set_tlsext_host_name(ssl, kServerName);
    }
    TRY_DO(session->shake_hands(deadline, stop));
    // peer() dereferences the optional without a check and relies on this.
    if (!session->peer) return fail(IoError::bare(IoErrorKind::PermissionDenied));
    return TlsStream(std::move(session));
}

TlsStream::TlsStream(std::unique_ptr<Session> session) : session_(std::move(session)) {}
TlsStream::TlsStream(TlsStream&&) noexcept = default;
TlsStream::~TlsStream() {
    // A moved-from stream has no session.
    if (session_) SSL_shutdown(session_->ssl.get());  // notifies the peer if possible; doesn't block
}

const PinnedPeer& TlsStream::peer() const { return *session_->peer; }

bool TlsStream::carries_home_status() const {
    const unsigned char* protocol = nullptr;
    unsigned length = 0;
    SSL_get0_alpn_selected(session_->ssl.get(), &protocol, &length);
    // If no protocol was negotiated, the length is 0 and the comparison is false.
    return text_of({protocol, length}) == kHomeStatusProtocol;
}

int TlsStream::fd() const { return session_->socket.fd(); }

std::expected<std::size_t, IoError> TlsStream::try_read(std::span<std::uint8_t> buffer) {
    ERR_clear_error();
    std::size_t count = 0;
    const int result = SSL_read_ex(session_->ssl.get(), buffer.data(), buffer.size(), &count);
    if (result == 1) return count;
    IoError error = session_->error_of(result);
    // Only an end announced by the peer counts as the end of the stream. A connection that breaks
    // off is returned as an error.
    if (error.kind() == IoErrorKind::UnexpectedEof) return 0;
    return fail(std::move(error));
}

std::expected<std::size_t, IoError> TlsStream::try_write(ByteView bytes) {
    ERR_clear_error();
    std::size_t count = 0;
    const int result = SSL_write_ex(session_->ssl.get(), bytes.data(), bytes.size(), &count);
    if (result == 1) return count;
    return fail(session_->error_of(result));
}

}  // namespace quillomar::pop
